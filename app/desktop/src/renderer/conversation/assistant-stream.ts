import { onCleanup } from 'solid-js'
import { recordRendererPerfCounter } from '../lib/performance.ts'
import { cancelRendererTask, cancelRendererTasks, scheduleRendererTask } from '../lib/scheduler.ts'

const DELTA_TASK_PREFIX = 'assistant-delta:'
const deltaTaskKey = (taskId: string): string => DELTA_TASK_PREFIX + taskId

interface Options {
  /** Time in milliseconds without a new piece of the answer, after which the collected text is passed on. */
  flushDelayMs: number
  appendAssistantDelta: (taskId: string, text: string, offset: number) => void
}

/**
 * Collects the streamed pieces of an answer and passes them on together, so that a burst of pieces causes only one
 * page update.
 */
export function createAgentStreamController({ flushDelayMs, appendAssistantDelta }: Options) {
  const pendingAssistantDeltas = new Map<string, { text: string; offset: number }>()

  /** `offset` is the position in the answer at which the piece begins. */
  function scheduleDelta(taskId: string, delta: string, offset: number): void {
    if (!taskId || !delta) return
    const pending = pendingAssistantDeltas.get(taskId)
    const goesOn = pending && pending.offset + pending.text.length === offset
    if (pending && !goesOn) flush(taskId)
    const piece = goesOn ? { ...pending, text: pending.text + delta } : { text: delta, offset }
    pendingAssistantDeltas.set(taskId, piece)
    recordRendererPerfCounter('assistant_delta.scheduled')
    recordRendererPerfCounter('assistant_delta.chars', delta.length)
    scheduleRendererTask({
      key: deltaTaskKey(taskId),
      task: () => flush(taskId),
      delayMs: flushDelayMs,
      runWhen: 'idle',
    })
  }

  function flush(taskId: string): void {
    const pending = pendingAssistantDeltas.get(taskId)
    pendingAssistantDeltas.delete(taskId)
    cancelRendererTask(deltaTaskKey(taskId))
    if (!pending) return
    const { text, offset } = pending
    recordRendererPerfCounter('assistant_delta.flushed')
    recordRendererPerfCounter('assistant_delta.flushed_chars', text.length)
    appendAssistantDelta(taskId, text, offset)
  }

  function flushAll(): void {
    for (const taskId of [...pendingAssistantDeltas.keys()]) flush(taskId)
  }
  // The page saves its state before it unloads. Pass on the collected text first, so that it is saved, too.
  globalThis.window?.addEventListener('beforeunload', flushAll)
  onCleanup(() => globalThis.window?.removeEventListener('beforeunload', flushAll))

  onCleanup(() => cancelRendererTasks(DELTA_TASK_PREFIX))

  return { scheduleDelta, flush }
}
