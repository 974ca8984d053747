/** Runs the turns of tasks, quick messages and wiki questions, and answers what becomes of them. */
import { statSync } from 'node:fs'
import type {
  AgentProgressEvent,
  AgentProgressLevel,
  AgentTaskTurnRequest,
  AgentTurnCancelResult,
  AgentTurnControlRequest,
  AgentTurnResult,
  AgentTurnScope,
  AgentTurnStatus,
  QuickMessageAssistantDelta,
  QuickMessageProgressEvent,
  QuickMessageTurnControlRequest,
  QuickMessageTurnRequest,
  QuickMessageTurnResult,
} from '@quillmere/domain/agent-turn'
import { DEFAULT_AGENT_PERMISSION_MODE } from '@quillmere/domain/agent-turn'
import { DEFAULT_AGENT_MODEL } from '@quillmere/domain/catalog'
import { legacyAgentModelPath } from '@quillmere/domain/registry'
import { normalizeWorkspaceLocation } from '@quillmere/domain/workspace-location'
import { mustEnd } from '../../shell/quit.ts'
import { buildContextResumePrompt } from '../prompts/context-resume.ts'
import { buildQuickMessagePrompt } from '../prompts/quick-message.ts'
import { buildPrompt } from '../prompts/task.ts'
import { codexRuntimeConfig } from '../runtime/config.ts'
import {
  codexUsageContextPath,
  normalizeQuickMessageConversationId,
  quickMessageTaskId,
  runtimeUserSegment,
} from '../runtime/homes.ts'
import { ensureCodexRuntimeReady } from '../runtime/ready.ts'
import { resolveCodexSessionRuntime } from '../runtime/resolve.ts'
import { resolveCodexCwd, resolveQuickMessageWorkspace } from '../runtime/working-folder.ts'
import { readStoredCustomModels } from '../settings/custom-model-store.ts'
import type { AgentRuntimeSession, AgentTurnCallbacks, SessionRuntime, UsageContext } from '../types.ts'
import { logAgentEvent } from './log.ts'
import { redactedMessage } from './redaction.ts'
import { sessionKey } from './session-key.ts'
import {
  createAgentRuntimeSession,
  endSession,
  findSession,
  keepSession,
  type SessionInput,
} from './sessions.ts'
import { type TurnSlot, TurnSlots, TurnStopped } from './turn-slots.ts'

const slots = new TurnSlots()
mustEnd({ end: () => slots.close(), force: () => {} })

const slotKey = (userId: string, taskId: string) => `${runtimeUserSegment(userId)}:${taskId}`

/** Runs one turn. Fails only when the choice of model cannot be resolved or the agent cannot start; everything else
 * is told by the result. Every callback comes before it. */
export function runCodexPhase0(
  request: AgentTaskTurnRequest,
  callbacks: AgentTurnCallbacks = {},
): Promise<AgentTurnResult> {
  const key = slotKey(request.userId, request.id)
  const slot = slots.take(key, expectedTurn(request))
  return slot
    ? slot.hold(() => runTurn(slot, request, callbacks, buildPrompt))
    : Promise.resolve(alreadyRunning(key, request))
}

export interface QuickMessageCallbacks extends Pick<AgentTurnCallbacks, 'onRuntimeEvent'> {
  onProgress?: (event: QuickMessageProgressEvent) => void
  onAssistantDelta?: (delta: QuickMessageAssistantDelta) => void
}

/** Runs one turn of a conversation outside all tasks. Fails also when its SSH workspace names no host or folder. */
export async function runQuickMessageTurn(
  request: QuickMessageTurnRequest,
  callbacks: QuickMessageCallbacks = {},
): Promise<QuickMessageTurnResult> {
  const conversationId = conversationOf(request)
  const id = quickMessageTaskId(conversationId)
  const key = slotKey(request.userId, id)
  const slot = slots.take(key, expectedTurn(request))
  if (!slot) return { ...alreadyRunning(key, request), conversationId }
  return slot.hold(async () => {
    const workspace = resolveQuickMessageWorkspace(request.userId, conversationId, request.workspace)
    const { userId, authToken, model, thinkingLevel, selection, threadId, contextResume } = request
    const turn: AgentTaskTurnRequest = {
      userId,
      id,
      title: `Quick Message ${conversationId}`,
      worktreePath: workspace.worktreePath,
      location: workspace.location,
      workingBranch: 'quick-message',
      prompt: request.prompt.trim(),
      promptMode: 'raw',
      threadId,
      authToken,
      model,
      thinkingLevel,
      selection,
      permissionMode: 'full-access',
      runtimeScope: { kind: 'quick_message', entityId: conversationId },
    }
    // The messages so far are part of every prompt here, not only of the first one in a thread.
    const prompt: BuildPrompt = (turn, runtime) => {
      const prompt = buildQuickMessagePrompt({
        userText: turn.prompt,
        workspaceRules: workspace.prompt,
        imageGeneration: runtime.imageGeneration,
        contextResume,
      })
      return buildPrompt({ ...turn, prompt }, runtime)
    }
    const result = await runTurn(slot, turn, forConversation(callbacks, conversationId), prompt)
    return { ...result, conversationId }
  })
}

const forConversation = (callbacks: QuickMessageCallbacks, conversationId: string): AgentTurnCallbacks => ({
  onProgress: ({ level, message, threadId, sourceMethod, itemType }) =>
    callbacks.onProgress?.({ conversationId, level, message, threadId, sourceMethod, itemType }),
  onAssistantDelta: ({ threadId, delta }) =>
    callbacks.onAssistantDelta?.({ conversationId, threadId, delta }),
  onRuntimeEvent: callbacks.onRuntimeEvent,
})

function conversationOf({ conversationId }: { conversationId: string }): string {
  if (typeof conversationId !== 'string') throw new TypeError('conversationId is required.')
  return normalizeQuickMessageConversationId(conversationId)
}

// One turn, from the request to its result

/** A turn whose model and folder are known. */
interface Turn {
  slot: TurnSlot
  request: AgentTaskTurnRequest
  callbacks: AgentTurnCallbacks
  runtime: SessionRuntime
  input: SessionInput
  scope: AgentTurnScope
  label: 'Codex' | 'Claude Code'
  /** Of the service and of the start; the page has got them already. */
  events: string[]
  report(level: AgentProgressLevel, message: string, more?: Partial<AgentProgressEvent>): void
  log: Record<string, unknown>
}

interface TurnSession {
  session: AgentRuntimeSession
  reused: boolean
  restarted: boolean
  /** The agent knows nothing of the conversation yet. */
  fresh: boolean
}

type BuildPrompt = (request: AgentTaskTurnRequest, runtime: SessionRuntime, contextResume: string) => string

async function runTurn(
  slot: TurnSlot,
  request: AgentTaskTurnRequest,
  callbacks: AgentTurnCallbacks,
  prompt: BuildPrompt,
): Promise<AgentTurnResult> {
  let turn: Turn | undefined
  try {
    slot.goOn()
    turn = await planTurn(slot, request, callbacks)
    slot.goOn()
    const problem = await findProblem(turn)
    if (problem) return { ok: false, ...place(turn), ...problem }
    return await runOnSession(turn, await acquireSession(turn), prompt)
  } catch (error) {
    // Whatever fails in a start that the user has stopped is part of the stop.
    if (slot.stopping) return stoppedResult(slot, request, callbacks, turn?.events)
    throw new Error(redactedMessage(error, 'Codex request failed'))
  }
}

async function planTurn(
  slot: TurnSlot,
  request: AgentTaskTurnRequest,
  callbacks: AgentTurnCallbacks,
): Promise<Turn> {
  const runtimeConfig = codexRuntimeConfig()
  const userId = runtimeUserSegment(request.userId)
  const location = normalizeWorkspaceLocation(request.location)
  const cwd = resolveCodexCwd(request.worktreePath, location)
  const requestedModel = request.model || runtimeConfig.model
  const runtime = await resolveCodexSessionRuntime({
    runtimeConfig,
    requestedModel,
    requestedThinkingLevel: request.thinkingLevel,
    selection: request.selection,
    authToken: request.authToken,
    enableQuillmereTodo: request.promptMode !== 'raw',
  })
  const { provider, displayModel, thinkingLevel } = runtime
  slot.learn({ threadId: request.threadId, cwd, model: displayModel, provider })
  const events: string[] = []
  const log = { taskId: request.id, cwd, model: runtime.model, requestedModel, thinkingLevel, provider }
  logAgentEvent('info', 'turn_request', {
    ...log,
    userId,
    permissionMode: request.permissionMode ?? DEFAULT_AGENT_PERMISSION_MODE,
    hasSavedThread: !!request.threadId,
    contextResumeMessageCount: request.contextResume?.messages?.length ?? 0,
    contextResumeTruncated: request.contextResume?.truncated ?? false,
    promptLength: request.prompt?.length ?? 0,
  })
  return {
    slot,
    request,
    callbacks,
    runtime,
    input: {
      userId,
      taskId: request.id,
      cwd,
      worktreePath: request.worktreePath,
      runtime,
      location,
      usageContextFile: codexUsageContextPath(userId, request.id),
      usageContext: buildCodexUsageContext(request),
    },
    scope: request.runtimeScope ?? callbacks.runtimeScope ?? { kind: 'task', entityId: request.id },
    label: labelOf(provider),
    events,
    report(level, message, more) {
      events.push(message)
      callbacks.onProgress?.({ taskId: request.id, level, message, ...more })
    },
    log,
  }
}

export function buildCodexUsageContext(request: AgentTaskTurnRequest): UsageContext {
  const id = (value: string | undefined) => value?.trim() || null
  return {
    projectId: id(request.projectId),
    workflowId: id(request.workflowId),
    taskId: request.id,
    threadId: id(request.threadId),
    turnId: null,
  }
}

/** What keeps an agent from starting, in the words for the user. */
async function findProblem(turn: Turn): Promise<Pick<AgentTurnResult, 'events' | 'error'> | undefined> {
  const { runtime, input, log, request } = turn
  const { cwd, location, userId, usageContextFile } = input
  if (runtime.provider === 'quillmere' && !runtime.authToken) {
    logAgentEvent('warn', 'missing_quillmere_session_token', log)
    return {
      events: ['Missing Quillmere session token. Please sign in again.'],
      error: 'Missing Quillmere session token',
    }
  }
  try {
    // An agent with full access must never land in another folder than the one it was sent to.
    if (location?.kind === 'local' && !isFolder(cwd))
      throw new Error(`Working directory does not exist: ${cwd}`)
    await ensureCodexRuntimeReady(userId, runtime, usageContextFile, request.authToken)
    return undefined
  } catch (failure) {
    const error = redactedMessage(failure, 'Codex runtime is not ready.')
    logAgentEvent('warn', 'runtime_not_ready', { ...log, error })
    return { events: [error], error }
  }
}

const isFolder = (path: string): boolean => statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false

/** The live session of the task if it still fits, else a new one that takes up the saved thread. */
async function acquireSession(turn: Turn): Promise<TurnSession> {
  const { slot, request, runtime, input, label, report } = turn
  let restarted = false
  let session = findSession(sessionKey(input))
  if (session) {
    const fits = session.canReuse(input.cwd, runtime, input.location, input.worktreePath)
    if (!fits || !session.isAlive()) {
      restarted = true
      await endSession(session)
      session = undefined
      slot.goOn()
      report(
        'info',
        fits
          ? `Previous ${label} session is no longer alive. Starting a new session.`
          : `${label} session settings changed. Starting a new session.`,
      )
    }
  }
  if (session) {
    session.setUsageContext(input.usageContext)
    report('info', `Reusing existing ${label} session.`, { threadId: session.threadId })
    return { session, reused: true, restarted, fresh: false }
  }
  report(
    'info',
    request.threadId && !restarted
      ? `Saved ${label} thread is not attached to a live process. Trying to resume it.`
      : `Starting ${label} for this task worktree.`,
  )
  const started = await startSession(turn, request.threadId)
  return { ...started, restarted: restarted || started.restarted }
}

async function startSession(turn: Turn, savedThreadId?: string): Promise<TurnSession> {
  const { slot, callbacks, events } = turn
  slot.goOn()
  assertCustomModelIsStored(turn.runtime)
  const session = createAgentRuntimeSession(turn.input)
  keepSession(session)
  slot.starts(session)
  try {
    const { resumed, restarted } = await session.start(savedThreadId, (event) => {
      events.push(event.message)
      callbacks.onProgress?.(event)
    })
    slot.goOn()
    return { session, reused: false, restarted, fresh: !resumed }
  } catch (error) {
    await endSession(session, { cancelled: slot.stopping })
    throw error
  }
}

/** Deleting a model ends its sessions. Whoever asked for one before must not begin it afterwards. */
function assertCustomModelIsStored({ customConfigId }: SessionRuntime): void {
  if (customConfigId && !readStoredCustomModels().some(({ id }) => id === customConfigId))
    throw new Error('Custom model is not configured. Please update Custom Models in Settings.')
}

async function runOnSession(turn: Turn, found: TurnSession, prompt: BuildPrompt): Promise<AgentTurnResult> {
  const { request } = turn
  try {
    const resume = found.fresh ? buildContextResumePrompt(request.contextResume) : ''
    return await promptSession(turn, found, prompt(request, turn.runtime, resume))
  } catch (error) {
    if (error instanceof TurnStopped) throw error
    if (!isMissingConversationError(error)) return failedResult(turn, found, error)
    return recoverConversation(turn, found, prompt, error)
  }
}

async function promptSession(turn: Turn, found: TurnSession, text: string): Promise<AgentTurnResult> {
  const { slot, request, callbacks, scope, events } = turn
  const { session } = found
  slot.begins(session)
  const result = await session.runTurn(text, request.permissionMode ?? DEFAULT_AGENT_PERMISSION_MODE, {
    ...callbacks,
    runtimeScope: scope,
  })
  const { turnId, finalMessage, attachments } = result
  logAgentEvent('info', 'turn_result_returned', {
    ...turn.log,
    threadId: session.threadId,
    turnId,
    finalMessageLength: finalMessage?.length ?? 0,
    attachmentCount: attachments?.length ?? 0,
    eventCount: events.length + result.events.length,
  })
  return {
    ok: true,
    ...sessionOf(found),
    turnId,
    ...place(turn),
    events: [...events, ...result.events],
    finalMessage,
    attachments,
  }
}

/** The agent has lost the conversation: a new one begins with its newest messages. */
async function recoverConversation(
  turn: Turn,
  lost: TurnSession,
  prompt: BuildPrompt,
  error: unknown,
): Promise<AgentTurnResult> {
  const { slot, request, runtime, label, report } = turn
  const staleThreadId = lost.session.threadId
  logAgentEvent('warn', 'session_resume_missing_restarting_current_model', {
    ...turn.log,
    staleThreadId,
    error: redactedMessage(error, ''),
  })
  let found = lost
  try {
    slot.goOn()
    report(
      'info',
      `Saved ${label} session was not found. Starting a new ${label} session for the current model with recent context.`,
      { threadId: staleThreadId },
    )
    await endSession(lost.session)
    found = { ...(await startSession(turn)), reused: false, restarted: true }
    const resume = buildContextResumePrompt(request.contextResume)
    return await promptSession(turn, found, prompt(request, runtime, resume))
  } catch (failure) {
    await endSession(found.session)
    if (failure instanceof TurnStopped) throw failure
    return failedResult(turn, found, failure)
  }
}

/** Such as Claude Code's answer to a session id that it does not know. */
export const isMissingConversationError = (error: unknown): boolean =>
  /No conversation found with session ID/i.test(error instanceof Error ? error.message : String(error))

// Results

async function failedResult(turn: Turn, found: TurnSession, failure: unknown): Promise<AgentTurnResult> {
  const { session } = found
  const error = redactedMessage(failure, 'Codex request failed')
  logAgentEvent('error', 'turn_request_failed', { ...turn.log, threadId: session.threadId, error })
  // The turn has ended only when nothing of its process is left.
  if (!session.isAlive()) await endSession(session)
  return { ok: false, ...sessionOf(found), ...place(turn), events: turn.events, error }
}

const sessionOf = ({ session, reused, restarted }: TurnSession) => ({
  threadId: session.threadId,
  sessionReused: reused,
  sessionRestarted: restarted,
})

const place = ({ input, runtime }: Turn) => ({
  cwd: input.cwd,
  model: runtime.displayModel,
  provider: runtime.provider,
})

const labelOf = (provider: AgentTurnResult['provider']): Turn['label'] =>
  provider === 'local-claude-code' ? 'Claude Code' : 'Codex'

/** What can be told of a turn before its model is resolved. */
function expectedTurn(request: AgentTaskTurnRequest | QuickMessageTurnRequest) {
  const { selection, model, threadId } = request
  const claude = (selection ?? legacyAgentModelPath(model))?.runtimeId === 'claude-code'
  return { threadId, model, provider: claude ? ('local-claude-code' as const) : undefined }
}

function alreadyRunning(
  key: string,
  request: Pick<AgentTaskTurnRequest, 'model'> & { worktreePath?: string },
): AgentTurnResult {
  const { threadId, cwd, model, provider } = slots.holder(key)?.known ?? {}
  const error = `A ${labelOf(provider)} turn is already running for this task`
  return {
    ok: false,
    threadId,
    cwd: cwd ?? request.worktreePath ?? '',
    model: model ?? request.model,
    provider,
    events: [error],
    error,
  }
}

function stoppedResult(
  slot: TurnSlot,
  request: AgentTaskTurnRequest,
  callbacks: AgentTurnCallbacks,
  events: string[] = [],
): AgentTurnResult {
  const { threadId, cwd, model, provider } = slot.known
  const error = `${labelOf(provider)} turn cancelled by user.`
  callbacks.onProgress?.({ taskId: request.id, level: 'info', message: error, terminal: true, threadId })
  return {
    ok: false,
    threadId,
    cwd: cwd ?? request.worktreePath,
    model: model ?? request.model,
    provider,
    events: [...events, error],
    error,
  }
}

// Status and stop

/** Never fails. */
export async function getCodexTurnStatus(request: AgentTurnControlRequest): Promise<AgentTurnStatus> {
  const running = () => slots.holder(slotKey(request.userId, request.taskId))?.status()
  try {
    const known = running()
    if (known) return known
    const { key, cwd, provider } = await findPlace(request)
    const session = findSession(key)
    if (session && !session.isAlive()) await endSession(session)
    // A turn may have begun while the model was looked up.
    return running() ?? findSession(key)?.turnStatus() ?? { ok: true, running: false, cwd, provider }
  } catch (error) {
    return { ok: false, running: false, error: redactedMessage(error, 'Failed to read Codex turn status') }
  }
}

/** Answers that a turn was stopped when nothing of it is at work any more. Never fails. */
export async function cancelCodexTurn({
  userId,
  taskId,
}: Pick<AgentTurnControlRequest, 'userId' | 'taskId'>): Promise<AgentTurnCancelResult> {
  const holder = slots.holder(slotKey(userId, taskId))
  return holder ? holder.stop() : { ok: true, stopped: false }
}

/** The live session that a request means, by the model and folder that it names. */
async function findPlace(request: AgentTurnControlRequest) {
  const location = normalizeWorkspaceLocation(request.location)
  const cwd = resolveCodexCwd(request.worktreePath, location)
  const runtime = await resolveCodexSessionRuntime({
    requestedModel: request.model || DEFAULT_AGENT_MODEL,
    selection: request.selection,
    authToken: request.authToken,
  })
  const { userId, taskId, worktreePath } = request
  const user = runtimeUserSegment(userId)
  const key = sessionKey({ userId: user, taskId, cwd, runtime, location, worktreePath })
  return { key, cwd, provider: runtime.provider }
}

const taskOfConversation = (request: QuickMessageTurnControlRequest) =>
  quickMessageTaskId(conversationOf(request))

/** Fails when no turn runs and the conversation's SSH workspace names no host or folder. */
export async function getQuickMessageTurnStatus(
  request: QuickMessageTurnControlRequest,
): Promise<AgentTurnStatus> {
  const holder = slots.holder(slotKey(request.userId, taskOfConversation(request)))
  return holder?.status() ?? getCodexTurnStatus(controlOfConversation(request))
}

export const cancelQuickMessageTurn = async (
  request: QuickMessageTurnControlRequest,
): Promise<AgentTurnCancelResult> =>
  cancelCodexTurn({ userId: request.userId, taskId: taskOfConversation(request) })

function controlOfConversation(request: QuickMessageTurnControlRequest): AgentTurnControlRequest {
  const conversationId = conversationOf(request)
  const { userId, authToken, model, selection } = request
  const { worktreePath, location } = resolveQuickMessageWorkspace(userId, conversationId, request.workspace)
  return {
    userId,
    authToken,
    taskId: quickMessageTaskId(conversationId),
    worktreePath,
    location,
    model,
    selection,
  }
}
