/** Handles the page's requests for short generated texts, such as commit messages. Only the lengths of prompts and
 * texts are logged, never their content. */
import type { Handlers } from '../../../bridge/contract.ts'
import { logged } from '../../workspace/logged-request.ts'
import { generateLocalCommitMessage, generateLocalDailySummary, generateModelText } from './model-text.ts'

const lines = { scope: 'agent.ipc', failedLevel: 'warn' } as const

export const modelTextHandlers = {
  generateModelText: logged('model_text', generateModelText, {
    ...lines,
    asks: ['taskId', 'worktreePath', 'model', 'thinkingLevel', 'promptLength', 'messageCount'],
    about: ['taskId'],
    tells: ['model', 'provider', 'textLength'],
  }),
  generateLocalCommitMessage: logged('local_commit_message', generateLocalCommitMessage, {
    ...lines,
    asks: ['taskId', 'worktreePath', 'model', 'thinkingLevel', 'diffSummaryLength'],
    about: ['taskId'],
    tells: ['model', 'provider', 'messageLength'],
  }),
  generateLocalDailySummary: logged('local_daily_summary', generateLocalDailySummary, {
    ...lines,
    asks: ['model', 'thinkingLevel', 'promptLength'],
    tells: ['model', 'provider', 'textLength'],
  }),
} satisfies Partial<Handlers<'agent'>>
