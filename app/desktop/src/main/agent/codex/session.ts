import { stripVTControlCharacters } from 'node:util'
import type {
  AgentPermissionMode,
  AgentProgressEvent,
  AgentRun,
  AgentTurnCancelResult,
  AgentTurnRuntimeState,
  AgentTurnStatus,
} from '@quillmere/domain/agent-turn'
import type { AgentExecutionProvider } from '@quillmere/domain/selection'
import type { LogLevel } from '@quillmere/domain/shell-records'
import { cutText } from '@quillmere/domain/text'
import type { WorkspaceLocation } from '@quillmere/domain/workspace-records'
import { appInfo } from '../../shell/app-info.ts'
import { logLongResponseEvent, logMainEvent, recordMainPerfCounter } from '../../shell/log.ts'
import { type Exit, type LiveProcess, start } from '../../workspace/process.ts'
import { enterCodexHome } from '../runtime/first-start.ts'
import { buildSandboxPolicy, codexApprovalPolicy, threadModelParams } from '../runtime/permissions.ts'
import { redactedMessage, redactedSummary, redactSecret } from '../service/redaction.ts'
import { servesSame, sessionKey } from '../service/session-key.ts'
import { normalizeCodexMethod } from '../turn/codex-notification.ts'
import { CommandGroups } from '../turn/command-groups.ts'
import { fields, firstText, text } from '../turn/fields.ts'
import { isCommandOutputDeltaMethod, isReasoningDeltaMethod } from '../turn/progress.ts'
import { describeTurnStatus } from '../turn/status.ts'
import { createUsageContextFile, type UsageContextFile } from '../turn/usage-context.ts'
import type {
  AgentLaunch,
  AgentRuntimeSession,
  AgentSessionInput,
  AgentTurnCallbacks,
  SessionRuntime,
  SessionStartResult,
  SessionTurnResult,
  UsageContext,
} from '../types.ts'
import { resolveMcpServerElicitation } from './elicitation.ts'
import { isRecoverableCodexError, summarizeRecoverableCodexError } from './errors.ts'
import { GeneratedImages } from './images.ts'
import { interruptAgents } from './interrupt.ts'
import { JsonRpcConnection, type JsonRpcId, type JsonRpcMessage, type RequestOptions } from './rpc.ts'
import { classifyCodexStderr } from './stderr.ts'
import { CodexTurn } from './turn.ts'
import { CodexWork } from './work.ts'

/** Codex saves its threads and ends its commands when its input closes; a signal would leave commands behind. */
const closeLimitMs = 2000
/** A failed turn is over for us some milliseconds before it is for Codex. */
const lateEndLimitMs = 2000

type ProgressCallback = (event: AgentProgressEvent) => void

/** One Codex process in app-server mode and one thread in it. */
export class CodexAppServerSession implements AgentRuntimeSession {
  readonly key: string
  readonly provider: AgentExecutionProvider
  threadId: string | undefined
  readonly #input: AgentSessionInput
  readonly #usageContext: UsageContextFile
  readonly #work = new CodexWork()
  readonly #commandGroups = new CommandGroups(() => this.#work.commands.size > 0)
  /** Turns that are over for us. What still comes for them is no business of the next one. */
  readonly #settledTurns = new Set<string>()
  #launch: AgentLaunch | undefined
  #process: LiveProcess | undefined
  #rpc: JsonRpcConnection | undefined
  #images: GeneratedImages | undefined
  #alive = false
  #ending: Promise<void> | undefined
  #turn: CodexTurn | undefined
  #stop: Promise<AgentTurnCancelResult> | undefined
  #strays: Promise<void> | undefined
  #lastTerminalRuntime: AgentTurnRuntimeState | undefined
  #onStartProgress: ProgressCallback | undefined
  /** Fails when the session has ended. */
  readonly #ended: Promise<never>
  #reportEnd!: (error: Error) => void

  constructor(input: AgentSessionInput) {
    this.#input = input
    this.key = sessionKey(input)
    this.provider = input.runtime.provider
    this.#ended = new Promise((_, reject) => {
      this.#reportEnd = reject
    })
    this.#ended.catch(() => {})
    this.#usageContext = createUsageContextFile({
      path: input.usageContextFile,
      taskId: input.taskId,
      cwd: input.cwd,
      context: input.usageContext,
      failedEvent: 'usage_context_write_failed',
    })
  }

  canReuse(
    cwd: string,
    runtime: SessionRuntime,
    location?: WorkspaceLocation,
    worktreePath?: string,
  ): boolean {
    return servesSame(this.#input, { cwd, runtime, location, worktreePath })
  }

  isAlive(): boolean {
    return this.#alive
  }

  turnStatus(): AgentTurnStatus {
    return describeTurnStatus(this.#input, this.threadId, this.#turn, this.#lastTerminalRuntime)
  }

  setUsageContext(context: UsageContext): void {
    this.#usageContext.replace(context)
    this.#writeUsageContext()
  }

  #writeUsageContext(): Promise<void> {
    return this.#usageContext.write({ threadId: this.threadId, turnId: this.#turn?.turnId })
  }

  // Start

  /** Fails at once when the session is disposed meanwhile, whatever it waits for. */
  async start(savedThreadId?: string, onProgress?: ProgressCallback): Promise<SessionStartResult> {
    try {
      return await Promise.race([this.#begin(savedThreadId, onProgress), this.#ended])
    } catch (error) {
      await this.#end(error instanceof Error ? error : new Error(String(error)))
      throw error
    }
  }

  async #begin(savedThreadId?: string, onProgress?: ProgressCallback): Promise<SessionStartResult> {
    const { model } = this.#input.runtime
    this.#onStartProgress = onProgress
    this.#log('info', 'session_start', { model, provider: this.provider, preferredThreadId: savedThreadId })
    const launch = await this.#input.prepareLaunch()
    this.#launch = launch
    this.#images = new GeneratedImages({
      userId: this.#input.userId,
      taskId: this.#input.taskId,
      codexHome: launch.env.CODEX_HOME ?? '',
      log: (level, event, details) => this.#log(level, event, details),
    })
    await this.#writeUsageContext()
    const leaveHome = await enterCodexHome(launch.env.CODEX_HOME ?? '')
    let answered = false
    try {
      this.#spawn(launch)
      await this.#initialize()
      answered = true
    } finally {
      leaveHome(answered)
    }
    if (savedThreadId && (await this.#resumeThread(savedThreadId))) return { restarted: false, resumed: true }
    await this.#startThread()
    return { restarted: Boolean(savedThreadId), resumed: false }
  }

  #spawn(launch: AgentLaunch): void {
    if (this.#ending) {
      launch.dispose()
      throw new Error('Codex app-server session disposed')
    }
    const { command, args, viaNode } = launch.command()
    this.#log('info', 'session_spawn', { codexBinary: launch.binary, command, arg0: args[0], viaNode })
    const child = start(command, args, { cwd: this.#input.cwd, env: launch.env })
    this.#process = child
    this.#alive = true
    this.#rpc = new JsonRpcConnection(child.stdin, child.stdout, {
      onAnswer: (method, message, countsAsActivity) => this.#noteAnswer(method, message, countsAsActivity),
      onMessage: (message) => this.#handleMessage(message),
      onUnreadable: (line) =>
        this.#log('warn', 'jsonrpc_parse_failed', { linePrefix: cutText(redactSecret(line), 500) }),
      onLateAnswer: (id) => this.#log('debug', 'jsonrpc_late_response_ignored', { id }),
    })
    child.stderr.on('data', (chunk: string) => this.#handleStderr(chunk))
    child.exited.then(
      (exit) => this.#handleExit(exit),
      (error) => this.#handleExit(undefined, error),
    )
  }

  async #initialize(): Promise<void> {
    await this.#request('initialize', {
      clientInfo: { name: 'quillmere_desktop', title: 'Quillmere Desktop', version: appInfo().version },
      capabilities: { experimentalApi: true, requestAttestation: false },
    })
    this.#rpc?.notify('initialized', {})
  }

  async #resumeThread(savedThreadId: string): Promise<boolean> {
    try {
      const answer = await this.#request('thread/resume', {
        threadId: savedThreadId,
        ...this.#threadParams(),
      })
      const threadId = readThreadId(answer)
      if (!threadId) return false
      this.#useThread(threadId)
      this.#log('info', 'thread_resumed')
      this.#tellStart('success', `Codex session resumed: ${threadId}`, threadId)
      return true
    } catch (error) {
      if (!this.#alive) throw error
      this.#log('warn', 'thread_resume_failed', {
        preferredThreadId: savedThreadId,
        error: redactedMessage(error, ''),
      })
      const reason = redactedMessage(error, '')
      const line = `Unable to resume saved Codex thread. Starting a new session. ${reason}`.trim()
      this.#tellStart('info', line, savedThreadId)
      return false
    }
  }

  async #startThread(): Promise<void> {
    const answer = await this.#request('thread/start', {
      ...this.#threadParams(),
      ephemeral: false,
      threadSource: 'quillmere',
    })
    const threadId = readThreadId(answer)
    if (!threadId) throw new Error('Codex app-server thread/start did not return thread id')
    this.#useThread(threadId)
    this.#log('info', 'thread_started')
    this.#tellStart('success', `Codex session ready: ${threadId}`, threadId)
  }

  #threadParams() {
    const { runtime, cwd } = this.#input
    return {
      ...threadModelParams(runtime),
      cwd,
      sandbox: 'workspace-write',
      approvalPolicy: codexApprovalPolicy,
    }
  }

  #useThread(threadId: string): void {
    this.threadId = threadId
    this.#writeUsageContext()
  }

  #tellStart(level: AgentProgressEvent['level'], message: string, threadId = this.threadId): void {
    this.#onStartProgress?.({ taskId: this.#input.taskId, level, message, threadId })
  }

  // Turns

  async runTurn(
    prompt: string,
    permissionMode: AgentPermissionMode,
    callbacks: AgentTurnCallbacks = {},
  ): Promise<SessionTurnResult> {
    const { threadId } = this
    if (!this.#alive || !threadId) throw new Error('Codex app-server session is not alive')
    if (this.#turn) throw new Error('A Codex turn is already running for this task')
    this.#lastTerminalRuntime = undefined
    const turn = this.#createTurn(threadId, callbacks)
    this.#turn = turn
    this.#writeUsageContext()
    this.#log('info', 'turn_start', { promptLength: prompt.length, permissionMode })
    turn.emitProgress('info', 'Codex turn started.')
    this.#sendPrompt(turn, threadId, prompt, permissionMode, callbacks).catch((error) => {
      // A turn whose process is ending ends with it.
      if (!this.#ending) turn.fail(error)
    })
    return turn.result
  }

  #createTurn(threadId: string, callbacks: AgentTurnCallbacks): CodexTurn {
    const { taskId, cwd, userId, runtime } = this.#input
    const turn: CodexTurn = new CodexTurn(
      {
        taskId,
        threadId,
        request: (method, params, options) => this.#request(method, params, options),
        work: this.#work,
        captureImages: async (params, turnId) =>
          (await this.#images?.capture(params, threadId, turnId)) ?? [],
        collectImages: async (turnId) => (await this.#images?.collect(threadId, turnId)) ?? [],
        log: (level, event, details) => this.#log(level, event, details),
        logLongResponse: (level, event, details) =>
          logLongResponseEvent(level, 'codex.long-response', event, {
            taskId,
            userId,
            cwd,
            model: runtime.model,
            provider: this.provider,
            threadId,
            turnId: turn.turnId,
            startedAt: new Date(turn.clock.startedAt).toISOString(),
            ...turn.details(),
            hasPendingRequests: (this.#rpc?.pendingCount ?? 0) > 0,
            pendingRequestCount: this.#rpc?.pendingCount ?? 0,
            processAlive: this.#alive,
            ...details,
          }),
        onTurnId: (turnId) => this.#nameTurn(turn, turnId),
        onSettled: () => this.#forgetTurn(turn),
      },
      callbacks,
    )
    return turn
  }

  async #sendPrompt(
    turn: CodexTurn,
    threadId: string,
    prompt: string,
    permissionMode: AgentPermissionMode,
    callbacks: AgentTurnCallbacks,
  ): Promise<void> {
    const { cwd, runtime } = this.#input
    const sandboxPolicy = await buildSandboxPolicy(cwd, permissionMode, callbacks.runtimeScope?.kind)
    this.#log('info', 'turn_sandbox_policy', {
      permissionMode,
      sandboxType: sandboxPolicy.type,
      ...(sandboxPolicy.type === 'workspaceWrite' && { writableRoots: sandboxPolicy.writableRoots }),
    })
    await this.#strays
    // A prompt that arrives while a turn runs would become part of that turn.
    await this.#work.until(() => !this.#work.turns.has(threadId), lateEndLimitMs)
    if (turn.isSettled) return
    if (turn.stopRequested) return turn.cancel()
    const answer = await this.#request('turn/start', {
      threadId,
      cwd,
      effort: runtime.thinkingLevel,
      approvalPolicy: codexApprovalPolicy,
      sandboxPolicy,
      input: [{ type: 'text', text: prompt }],
    })
    const turnId = text(fields(fields(answer.result).turn).id)
    if (turnId) this.#nameTurn(turn, turnId)
  }

  #nameTurn(turn: CodexTurn, turnId: string): void {
    if (turn.isSettled) return
    const isNew = turn.turnId !== turnId
    turn.setTurnId(turnId)
    if (isNew) this.#writeUsageContext()
    if (turn.stopRequested) void this.#stopTurn(turn, turnId)
  }

  #forgetTurn(turn: CodexTurn): void {
    for (const turnId of [turn.turnId, ...turn.agents().map((agent) => agent.turnId)])
      if (turnId) this.#settledTurns.add(turnId)
    this.#lastTerminalRuntime = turn.snapshot()
    if (this.#turn !== turn) return
    this.#turn = undefined
    this.#writeUsageContext()
  }

  async cancelTurn(): Promise<AgentTurnCancelResult> {
    const turn = this.#turn
    this.#log('info', 'turn_cancel_requested', { turnId: turn?.turnId, hasPendingTurn: turn !== undefined })
    if (!turn) return { ok: true, stopped: false }
    turn.markStopping()
    if (turn.turnId) return this.#stopTurn(turn, turn.turnId)
    if (!turn.stopRequested) turn.emitProgress('info', 'Stop requested. Waiting for Codex turn id.')
    turn.stopRequested = true
    return { ok: true, stopped: false, pending: true }
  }

  /** A second stop joins the first. */
  #stopTurn(turn: CodexTurn, turnId: string): Promise<AgentTurnCancelResult> {
    this.#stop ??= this.#interruptTurn(turn, turnId).finally(() => {
      this.#stop = undefined
    })
    return this.#stop
  }

  /** Answers when nothing of the turn is at work any more. */
  async #interruptTurn(turn: CodexTurn, turnId: string): Promise<AgentTurnCancelResult> {
    const letGo = turn.hold()
    try {
      const quiet = await this.#interruptAgents(() => turn.agents(), turnId)
      if (!quiet) await this.dispose({ cancelled: true })
      turn.cancel()
      return { ok: true, stopped: true }
    } catch (error) {
      if (!this.#alive) {
        await turn.result.catch(() => {})
        return { ok: true, stopped: true }
      }
      const message = redactedMessage(error, 'Codex turn interrupt failed')
      this.#log('error', 'turn_interrupt_failed', { turnId, error: message })
      turn.emitProgress('error', `Codex turn interrupt failed: ${message}`)
      letGo()
      return { ok: false, stopped: false, error: message }
    }
  }

  #interruptAgents(agents: () => AgentRun[], rootTurnId?: string): Promise<boolean> {
    return interruptAgents({
      request: (method, params, options) => this.#request(method, params, options),
      work: this.#work,
      root: rootTurnId ? { threadId: this.threadId!, turnId: rootTurnId } : undefined,
      agents,
      log: (level, event, details) => this.#log(level, event, details),
    })
  }

  /** Something began when its turn was over for us: a stop came just before. */
  #endStrays(): void {
    this.#strays ??= this.#interruptAgents(() => [])
      .catch(() => false)
      .then(async (quiet) => {
        this.#strays = undefined
        if (!quiet) await this.dispose()
      })
  }

  // What comes from Codex

  #noteAnswer(method: string, message: JsonRpcMessage, countsAsActivity: boolean): void {
    if (countsAsActivity) this.#turn?.active(`jsonrpc:response:${method}`)
    if (method === 'turn/interrupt' && this.#turn) this.#turn.interruptAnswered = true
    const { id, error, result } = message
    if (error) this.#log('error', 'jsonrpc_response_error', { id, error: redactedSummary(error, 700) })
    else this.#log('debug', 'jsonrpc_response_received', { id, resultSummary: redactedSummary(result, 700) })
  }

  #handleMessage(message: JsonRpcMessage): void {
    const { id, params } = message
    const method = message.method && normalizeCodexMethod(message.method)
    this.#turn?.active(`jsonrpc:${method ?? 'message'}`)
    if (!method) return
    this.#logIncoming(method, message)
    try {
      if (id !== undefined) this.#answerRequest(id, method, params)
      else this.#handleNotification(method, params)
    } catch (error) {
      this.#log('error', 'jsonrpc_handle_failed', {
        method,
        id,
        error: redactedMessage(error, String(error)),
        paramsSummary: redactedSummary(params, 500),
      })
      // The turn would go on unseen.
      void this.#end(
        error instanceof Error ? error : new Error('Codex bridge failed while handling app-server event.'),
      )
    }
  }

  #handleNotification(method: string, params: unknown): void {
    const begun = this.#work.follow(method, params)
    if (begun === 'command') void this.#commandGroups.note(this.#process?.pid)
    if (begun && !this.#turn) this.#endStrays()
    const message = fields(params)
    const turnId = firstText(message.turnId, fields(message.turn).id)
    if (turnId && this.#settledTurns.has(turnId)) return
    if (isRecoverableCodexError(method, params)) {
      this.#log('warn', 'turn_recoverable_error', { method, paramsSummary: redactedSummary(params, 500) })
      this.#turn?.emitProgress('info', summarizeRecoverableCodexError(params))
      return
    }
    this.#turn?.handleNotification({ method, params })
  }

  #answerRequest(id: JsonRpcId, method: string, params: unknown): void {
    if (method !== 'mcpServer/elicitation/request') {
      this.#rpc?.reject(id, `Unsupported Quillmere app-server request: ${method}`)
      this.#log('warn', 'server_request_rejected', { method, paramsSummary: redactedSummary(params, 500) })
      this.#turn?.emitProgress('info', `Rejected unsupported Codex client action: ${method}`)
      return
    }
    const answer = resolveMcpServerElicitation(params)
    this.#rpc?.respond(id, answer)
    const { action } = answer
    this.#log('info', 'server_request_resolved', {
      method,
      action,
      paramsSummary: redactedSummary(params, 700),
    })
    this.#turn?.active(`resolved:${method}:${action}`)
  }

  /** Streams are counted: a line for each piece would fill the log. */
  #logIncoming(method: string, { id, params }: JsonRpcMessage): void {
    const counter =
      method === 'item/agentMessage/delta'
        ? 'agent_delta'
        : (isCommandOutputDeltaMethod(method) || isReasoningDeltaMethod(method)) &&
          method.replace(/[^A-Za-z0-9]+/g, '_').toLowerCase()
    if (counter) {
      const piece = firstText(fields(params).delta, fields(params).text)
      recordMainPerfCounter(`jsonrpc.notification.${counter}`)
      recordMainPerfCounter(`jsonrpc.notification.${counter}_chars`, piece?.length ?? 0)
    } else
      this.#log('debug', 'jsonrpc_notification_received', {
        method,
        id,
        paramsSummary: redactedSummary(params, 900),
      })
  }

  #handleStderr(chunk: string): void {
    const message = redactSecret(stripVTControlCharacters(chunk)).trim()
    if (!message) return
    const found = classifyCodexStderr(message)
    if (found.kind === 'suppress') {
      recordMainPerfCounter('codex.stderr.suppressed')
      this.#log('debug', 'process_stderr_suppressed', { reason: found.reason, text: message })
      return
    }
    if (found.kind === 'info') {
      recordMainPerfCounter('codex.stderr.downgraded')
      const reason = 'recoverable_tool_timeout_validation'
      this.#log('info', 'process_stderr_downgraded', { reason, text: message })
    } else this.#log('warn', 'process_stderr', { text: message })
    // Whatever a stop breaks off complains.
    if (this.#stop) return
    this.#turn?.active(found.kind === 'info' ? 'recoverable process stderr' : 'process stderr')
    if (this.#turn) this.#turn.emitProgress(found.kind, found.message)
    else this.#tellStart(found.kind, found.message)
  }

  async #request(method: string, params: unknown, options?: RequestOptions): Promise<JsonRpcMessage> {
    if (!this.#rpc || !this.#alive) throw new Error('Codex app-server session is not alive')
    this.#log('debug', 'jsonrpc_request_sent', { method, paramsSummary: redactedSummary(params, 1200) })
    return this.#rpc.request(method, params, options)
  }

  // End

  dispose({ cancelled = false }: { cancelled?: boolean } = {}): Promise<void> {
    return this.#end(cancelled ? 'cancelled' : new Error('Codex app-server session disposed'))
  }

  kill(): void {
    this.#process?.kill()
    this.#commandGroups.kill()
  }

  /** The process ended by itself, or never began. */
  #handleExit(exit: Exit | undefined, startError?: Error): void {
    if (this.#ending) return
    const code = exit?.code ?? 'unknown'
    if (startError) this.#log('error', 'process_error', { error: redactedMessage(startError, '') })
    else this.#log('warn', 'process_exit', { code })
    void this.#end(startError ?? new Error(`Codex app-server exited with code ${code}`))
  }

  #end(reason: Error | 'cancelled'): Promise<void> {
    this.#ending ??= this.#endProcess(reason)
    return this.#ending
  }

  async #endProcess(reason: Error | 'cancelled'): Promise<void> {
    const child = this.#process
    const turn = this.#turn
    this.#alive = false
    const error = reason === 'cancelled' ? new Error('Codex app-server session disposed') : reason
    this.#rpc?.failPending(new Error(redactedMessage(error, 'Codex request failed')))
    if (child) {
      child.stdin.end()
      await within(closeLimitMs, child.exited)
      await child.end()
      this.#commandGroups.kill()
    }
    this.#work.clear()
    this.#launch?.dispose()
    // Only now does nothing write any more.
    if (reason === 'cancelled') turn?.cancel()
    else turn?.fail(error)
    this.#input.onEnded?.()
    this.#reportEnd(error)
  }

  #log(level: LogLevel, event: string, details: Record<string, unknown> = {}): void {
    const { taskId, cwd } = this.#input
    logMainEvent(level, 'codex.bridge', event, { taskId, cwd, threadId: this.threadId, ...details })
  }
}

const readThreadId = ({ result }: JsonRpcMessage): string | undefined =>
  firstText(fields(fields(result).thread).id)

function within(limitMs: number, work: Promise<unknown>): Promise<void> {
  return new Promise((resolve) => {
    const timer = setTimeout(resolve, limitMs)
    const end = () => {
      clearTimeout(timer)
      resolve()
    }
    work.then(end, end)
  })
}
