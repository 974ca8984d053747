import type { AssistantDelta } from '@quillmere/domain/agent-turn'
import { recordMainPerfCounter } from '../../shell/log.ts'

/** Time for which pieces of an answer are collected before they are sent to the page in one message. Agents stream
 * an answer in pieces of a few characters, and one message for each piece would be slow. */
export const ASSISTANT_DELTA_IPC_BATCH_MS = 120

/** Combines pieces of streamed answers into larger ones, separately for each task and each conversation with an
 * agent. */
export function createAssistantDeltaBatcher(options: {
  /** Time from the first collected piece until all collected pieces are sent. */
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
    /** Sends all collected pieces now, the oldest first. */
    flushAll(): void {
      for (const key of [...pending.keys()]) flush(key)
    },
  }
}
