/** Answers requests for short texts. The log gets lengths and counts, never a text. */
import type { Handlers } from '../../../bridge/contract.ts'
import { logMainEvent } from '../../shell/log.ts'
import { generateLocalCommitMessage, generateLocalDailySummary, generateModelText } from './model-text.ts'

async function between<Result extends { ok: boolean }>(
  event: string,
  requested: object,
  work: () => Promise<Result>,
  finished: (result: Result) => object,
) {
  logMainEvent('info', 'agent.ipc', `${event}_requested`, requested)
  const result = await work()
  logMainEvent(result.ok ? 'info' : 'warn', 'agent.ipc', `${event}_finished`, finished(result))
  return result
}

export const modelTextHandlers = {
  generateModelText(_, request) {
    const { taskId, worktreePath, model, thinkingLevel, prompt = '', messages = [] } = request
    return between(
      'model_text',
      {
        ...{ taskId, worktreePath, model, thinkingLevel },
        promptLength: prompt.length,
        messageCount: messages.length,
      },
      () => generateModelText(request),
      ({ text = '', ok, model, provider, error }) => ({
        ...{ taskId, ok, model, provider },
        textLength: text.length,
        error,
      }),
    )
  },
  generateLocalCommitMessage(_, request) {
    const { taskId, worktreePath, model, thinkingLevel, diffSummary } = request
    return between(
      'local_commit_message',
      { taskId, worktreePath, model, thinkingLevel, diffSummaryLength: diffSummary.length },
      () => generateLocalCommitMessage(request),
      ({ message = '', ok, model, provider, error }) => ({
        ...{ taskId, ok, model, provider },
        messageLength: message.length,
        error,
      }),
    )
  },
  generateLocalDailySummary(_, request) {
    const { model, thinkingLevel, prompt } = request
    return between(
      'local_daily_summary',
      { model, thinkingLevel, promptLength: prompt.length },
      () => generateLocalDailySummary(request),
      ({ text = '', ok, model, provider, error }) => ({
        ...{ ok, model, provider },
        textLength: text.length,
        error,
      }),
    )
  },
} satisfies Partial<Handlers<'agent'>>
