import type { AssistantDelta } from '@quillmere/domain/agent-turn'
import { recordMainPerfCounter } from '../../shell/log.ts'

/** Agents stream their answer in pieces of a few characters. Joined for a moment, they cross to the page as few,
 * larger ones. */
export const ASSISTANT_DELTA_IPC_BATCH_MS = 120

export function createAssistantDeltaBatcher(options: {
  /** From the first piece of a batch to its sending. */
  flushDelayMs: number
  send: (delta: AssistantDelta) => void
}) {
  const pending = new Map<string, { delta: AssistantDelta; timer: NodeJS.Timeout }>()

  const flush = (key: string) => {
    const batch = pending.get(key)
    if (!batch) return
    pending.delete(key)
    clearTimeout(batch.timer)
    if (!batch.delta.delta) return
    recordMainPerfCounter('assistant_delta.batch_sent')
    recordMainPerfCounter('assistant_delta.batch_sent_chars', batch.delta.delta.length)
    options.send(batch.delta)
  }

  return {
    schedule({ taskId, threadId, delta, offset }: AssistantDelta): void {
      recordMainPerfCounter('assistant_delta.batch_queued')
      recordMainPerfCounter('assistant_delta.batch_queued_chars', delta.length)
      const key = `${taskId}:${threadId ?? ''}`
      const batch = pending.get(key)
      if (batch) batch.delta.delta += delta
      else
        pending.set(key, {
          delta: { taskId, threadId, delta, offset },
          timer: setTimeout(flush, options.flushDelayMs, key),
        })
    },
    /** Sends what waits, in the order in which it began to. */
    flushAll(): void {
      for (const key of [...pending.keys()]) flush(key)
    },
  }
}
