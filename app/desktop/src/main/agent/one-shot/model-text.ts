/** Generates short texts for other features, such as commit messages and the daily summary. Each text is written by an
 * agent that is started only for it. */
import { isAbsolute } from 'node:path'
import { isLocalProvider } from '@quillmere/domain/agent-clients'
import type {
  LocalCommitMessageRequest,
  LocalCommitMessageResult,
  LocalDailySummaryRequest,
  ModelTextRequest,
  ModelTextResult,
} from '@quillmere/domain/model-text'
import { expandHome } from '../../shell/home.ts'
import { redactedMessage } from '../../shell/redaction.ts'
import { agentClients } from '../clients/clients.ts'
import { isFolder } from '../runtime/file-facts.ts'
import { runtimeUserSegment } from '../runtime/homes.ts'
import { resolveCodexSessionRuntime } from '../runtime/resolve.ts'
import { runtimeFolder } from './folder.ts'
import { promptOnce } from './prompt-once.ts'
import { buildAgentTextPrompt, buildCommitMessagePrompt, sanitizeCommitSubject } from './text.ts'

/** Generates a text. Errors are part of the result. Rejects only if the chosen model no longer exists. */
export const generateModelText = (request: ModelTextRequest): Promise<ModelTextResult> =>
  generate(request, {
    taskId: request.taskId ? `${request.taskId}:model-text` : `model-text-${Date.now()}`,
    folder: 'model-text-generation',
    prompt: buildAgentTextPrompt(request),
    timeoutMs: request.timeoutMs ?? 120_000,
    needsNetworkAtOnce: request.needsNetworkAtOnce,
    texts: {
      notReady: 'Model runtime is not ready.',
      empty: 'Model returned an empty response.',
      late: 'Model text generation timed out.',
      failed: 'Model text generation failed.',
    },
  })

/** Generates a commit message with the Codex or Claude Code that the user has installed. Other models are rejected. */
export async function generateLocalCommitMessage(
  request: LocalCommitMessageRequest,
): Promise<LocalCommitMessageResult> {
  const { text, ...result } = await generate(request, {
    taskId: `${request.taskId}:commit-message`,
    folder: 'model-text-generation',
    prompt: buildCommitMessagePrompt(request.diffSummary, request.preferredLanguage),
    timeoutMs: 60_000,
    clean: sanitizeCommitSubject,
    texts: localTexts('commit message'),
  })
  return { ...result, message: text }
}

/** Generates a daily summary with the Codex or Claude Code that the user has installed. Other models are rejected. */
export const generateLocalDailySummary = (request: LocalDailySummaryRequest): Promise<ModelTextResult> =>
  generate(request, {
    taskId: `daily-summary-${Date.now()}`,
    folder: 'local-daily-summary',
    prompt: request.prompt,
    timeoutMs: 120_000,
    texts: localTexts('daily summary'),
  })

const localTexts = (what: string): TextRequest['texts'] => ({
  notLocal: `Local ${what} generation requires a Local provider model.`,
  notReady: 'Local Codex runtime is not ready.',
  empty: `Local Codex returned an empty ${what}.`,
  late: `Local Codex ${what} generation timed out.`,
  failed: `Local Codex ${what} generation failed.`,
})

interface TextRequest {
  taskId: string
  /** Name of the agent's working directory below Quillmere's data folder. Used if there is no worktree on this
   * machine. */
  folder: string
  prompt: string
  timeoutMs: number
  needsNetworkAtOnce?: boolean
  clean?: (text: string) => string
  texts: {
    /** Error message if the chosen model doesn't run in the user's own Codex or Claude Code. If undefined, all models
     * are allowed. */
    notLocal?: string
    notReady: string
    empty: string
    late: string
    failed: string
  }
}

async function generate(
  request: Omit<ModelTextRequest, 'prompt'>,
  {
    taskId,
    folder,
    prompt,
    timeoutMs,
    needsNetworkAtOnce,
    clean = (text) => text.trim(),
    texts,
  }: TextRequest,
): Promise<ModelTextResult> {
  const runtime = await resolveCodexSessionRuntime(request)
  const { provider, displayModel: model } = runtime
  const refuse = (error: string): ModelTextResult => ({ ok: false, model, provider, error })
  if (texts.notLocal && !isLocalProvider(provider)) return refuse(texts.notLocal)
  if (provider === 'quillmere' && !runtime.authToken)
    return refuse('Quillmere model generation requires a signed-in session token.')

  const userId = runtimeUserSegment(request.userId ?? 'model-text')
  try {
    await agentClients[provider].ensureReady(userId, runtime, request.authToken)
  } catch (error) {
    return refuse(redactedMessage(error, texts.notReady))
  }
  try {
    const cwd = localWorktree(request.worktreePath) ?? (await runtimeFolder(folder))
    const sessionInput = { userId, taskId, cwd, runtime }
    const answer = await promptOnce({
      ...sessionInput,
      prompt,
      timeoutMs,
      timeoutMessage: texts.late,
      needsNetworkAtOnce,
    })
    const text = clean(answer)
    return text ? { ok: true, text, model, provider } : refuse(texts.empty)
  } catch (error) {
    return refuse(redactedMessage(error, texts.failed))
  }
}

/** Returns the path of the worktree if it exists on this machine. The worktree of a task on an SSH host doesn't exist
 * here. */
function localWorktree(path = ''): string | undefined {
  const folder = expandHome(path)
  return isAbsolute(folder) && isFolder(folder) ? folder : undefined
}
