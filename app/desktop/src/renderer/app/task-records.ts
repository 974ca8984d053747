import { createSignal } from 'solid-js'
import type {
  ComposerAttachment,
  QueuedTaskRequest,
  TaskMessagePageState,
  TaskTurnState,
} from './turns/records.ts'

/** What the page remembers for each task. A task without a value has no entry. */
export interface TaskRecord<Value> {
  all: () => Readonly<Record<string, Value>>
  of: (taskId: string) => Value | undefined
  /** Undefined removes the entry. */
  set: (taskId: string, value: Value | undefined) => void
  /** Computes the next value from the current one; undefined removes the entry. */
  update: (taskId: string, change: (current: Value | undefined) => Value | undefined) => void
  clear: () => void
}

export function createTaskRecord<Value>(): TaskRecord<Value> {
  const [all, setAll] = createSignal<Record<string, Value>>({})
  const of = (taskId: string) => (Object.hasOwn(all(), taskId) ? all()[taskId] : undefined)
  const update: TaskRecord<Value>['update'] = (taskId, change) => {
    if (!taskId) return
    setAll((current) => {
      const before = Object.hasOwn(current, taskId) ? current[taskId] : undefined
      const after = change(before)
      if (after === before) return current
      const { [taskId]: _, ...others } = current
      return after === undefined ? others : { ...current, [taskId]: after }
    })
  }
  return {
    all,
    of,
    update,
    set: (taskId, value) => update(taskId, () => value),
    clear: () => setAll((current) => (Object.keys(current).length ? {} : current)),
  }
}

/** Everything that outlives the selection of another task. Signing out clears it. */
export function createTaskRecords() {
  return {
    /** The prompt turn that runs; none while the task is idle. */
    taskTurnRuntimeByTask: createTaskRecord<TaskTurnState>(),
    /** Prompts that wait, the oldest first; never an empty list. */
    queuedRequestsByTask: createTaskRecord<readonly QueuedTaskRequest[]>(),
    /** A waiting prompt is being taken and sent. */
    queuedDrainInFlightByTask: createTaskRecord<true>(),
    /** A turn ended while the user looked at another task. */
    taskReviewNotices: createTaskRecord<true>(),
    messagePageByTask: createTaskRecord<TaskMessagePageState>(),
    composerDraftByTask: createTaskRecord<string>(),
    /** Raised when the composer must drop its own copy of the text. */
    composerDraftResetByTask: createTaskRecord<number>(),
    composerAttachmentsByTask: createTaskRecord<readonly ComposerAttachment[]>(),
  }
}

export type TaskRecords = ReturnType<typeof createTaskRecords>
