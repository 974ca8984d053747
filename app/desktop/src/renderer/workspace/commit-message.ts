import type { ModelTextRequest, ModelTextResult } from '@quillmere/domain/model-text'
import type { AgentSelection } from '@quillmere/domain/selection'
import { cutText } from '@quillmere/domain/text'
import { callApi } from '../cloud/records.ts'
import { getBridge } from '../lib/bridge.ts'
import { messageOf } from '../lib/log.ts'

interface CommitMessageRequest {
  userId: string
  token: string
  taskId?: string
  worktreePath?: string
  model: string
  thinkingLevel?: string
  selection?: AgentSelection
  diffSummary: string
  preferredLanguage: string
  /** Taken when no message can be generated. */
  fallback: string
}

export interface CommitMessageResult {
  message: string
  /** Why the fallback was taken. */
  notice?: string
}

const GENERATION_TIMEOUT_MS = 60_000
const MAX_MESSAGE_LENGTH = 500

/** Never fails: whatever goes wrong, the commit goes on with the fallback. */
export async function generateCommitMessage(request: CommitMessageRequest): Promise<CommitMessageResult> {
  const { fallback } = request
  try {
    const bridge = getBridge()
    const answer: Pick<ModelTextResult, 'ok' | 'text' | 'error'> = bridge
      ? await bridge.agent.generateModelText(modelTextRequest(request))
      : { ok: true, text: await askGateway(request) }
    if (!answer.ok)
      return fallbackCommitMessage(fallback, answer.error || 'Commit message generation failed.')
    const message = sanitizeCommitMessage(answer.text)
    return message
      ? { message }
      : fallbackCommitMessage(fallback, 'Commit message generation returned an empty response.')
  } catch (error) {
    return fallbackCommitMessage(fallback, `Commit message generation failed: ${messageOf(error)}`)
  }
}

export const fallbackCommitMessage = (fallback: string, reason: string): CommitMessageResult => ({
  message: fallback,
  notice: `${reason}\nUsing fallback commit message: ${fallback}`,
})

const commitMessageRules = (language: string): string =>
  [
    'Generate a useful Git commit message from the diff summary.',
    'Return plain text only, no markdown, quotes, bullets, or code fences.',
    'The first line must start with exactly one prefix: [Feature], [Improvement], or [Bugfix].',
    'Keep the first line concise and imperative, preferably under 90 characters.',
    'After a blank line, add 1-3 short body lines when helpful.',
    'Mention changed functional modules, the basic implementation approach, and known follow-up or partial-work context when the diff supports it.',
    commitLanguageInstruction(language),
  ].join(' ')

const commitLanguageInstruction = (language: string): string =>
  `Write the commit message in ${language === 'zh-CN' ? 'Simplified Chinese' : 'English'} by default. Keep professional terms in English, such as rebase, worktree, commit, branch, and diff.`

export const buildCommitMessagePrompt = (diffSummary: string, language: string): string =>
  `${commitMessageRules(language)}\n\nDiff summary:\n${diffSummary}`

const modelTextRequest = (request: CommitMessageRequest): ModelTextRequest => ({
  userId: request.userId,
  authToken: request.token,
  taskId: request.taskId,
  worktreePath: request.worktreePath,
  model: request.model,
  thinkingLevel: request.thinkingLevel,
  selection: request.selection,
  prompt: buildCommitMessagePrompt(request.diffSummary, request.preferredLanguage),
  timeoutMs: GENERATION_TIMEOUT_MS,
})

/** The way without the desktop application. */
async function askGateway(request: CommitMessageRequest): Promise<string | undefined> {
  const answer = await callApi<{ choices?: { message?: { content?: string } }[] }>(
    request.token,
    'POST',
    '/model/openai/v1/chat/completions',
    {
      model: normalizeCommitModel(request.model),
      messages: [
        { role: 'system', content: commitMessageRules(request.preferredLanguage) },
        { role: 'user', content: request.diffSummary },
      ],
      temperature: 0.2,
      max_tokens: 180,
    },
  )
  return answer?.choices?.[0]?.message?.content
}

/** The gateway takes this one model only under its plain name. */
const normalizeCommitModel = (model: string): string =>
  /^(org|gpt)-5\.5$/i.test(model.trim()) ? 'gpt-5.5' : model

/** What models put around a message in spite of the rules goes; the message itself stays as it is. */
export function sanitizeCommitMessage(text = ''): string {
  const lines = text
    .trim()
    .replace(/^```[\w-]*(?=\r?\n)/, '')
    .replace(/^["'`]+|["'`]+$/g, '')
    .split(/\r?\n/)
    .map((line) => line.trim())
  const kept = lines.filter((line, index) => line || (lines[index - 1] && lines[index + 1]))
  return cutText(kept.join('\n'), MAX_MESSAGE_LENGTH).trim()
}
