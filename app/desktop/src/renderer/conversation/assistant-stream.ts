import { onCleanup } from 'solid-js'
import { recordRendererPerfCounter } from '../lib/performance.ts'
import { cancelRendererTask, cancelRendererTasks, scheduleRendererTask } from '../lib/scheduler.ts'

const DELTA_TASK_PREFIX = 'assistant-delta:'
export const deltaTaskKey = (taskId: string): string => DELTA_TASK_PREFIX + taskId

interface Options {
  /** How long no piece may come before the text is handed on. */
  flushDelayMs: number
  appendAssistantDelta: (taskId: string, text: string) => void
}

/** Gathers the streamed pieces of an answer, so that a burst of them costs the page one update. */
export function createAgentStreamController({ flushDelayMs, appendAssistantDelta }: Options) {
  const pendingAssistantDeltas = new Map<string, string>()

  function scheduleDelta(taskId: string, delta: string): void {
    if (!taskId || !delta) return
    pendingAssistantDeltas.set(taskId, (pendingAssistantDeltas.get(taskId) ?? '') + delta)
    recordRendererPerfCounter('assistant_delta.scheduled')
    recordRendererPerfCounter('assistant_delta.chars', delta.length)
    scheduleRendererTask({
      key: deltaTaskKey(taskId),
      task: () => flush(taskId),
      delayMs: flushDelayMs,
      runWhen: 'idle',
    })
  }

  function take(taskId: string): string | undefined {
    const text = pendingAssistantDeltas.get(taskId)
    pendingAssistantDeltas.delete(taskId)
    cancelRendererTask(deltaTaskKey(taskId))
    return text
  }

  function flush(taskId: string): void {
    const text = take(taskId)
    if (!text) return
    recordRendererPerfCounter('assistant_delta.flushed')
    recordRendererPerfCounter('assistant_delta.flushed_chars', text.length)
    appendAssistantDelta(taskId, text)
  }

  /** The text is lost. */
  const cancel = (taskId: string): void => void take(taskId)

  function clearAll(): void {
    pendingAssistantDeltas.clear()
    cancelRendererTasks(DELTA_TASK_PREFIX)
  }
  onCleanup(clearAll)

  return { scheduleDelta, flush, cancel, clearAll }
}
