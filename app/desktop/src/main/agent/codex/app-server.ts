import type { LogLevel } from '@quillmere/domain/shell-records'
import { cutText } from '@quillmere/domain/text'
import { recordMainPerfCounter, safeLogSummary } from '../../shell/log.ts'
import { redactedMessage, redactSecret } from '../../shell/redaction.ts'
import { type Exit, type LiveProcess, start } from '../../workspace/process.ts'
import { lastErrorMessage } from '../runtime/failures.ts'
import type { AgentLaunch } from '../session-records.ts'
import { normalizeCodexMethod } from '../turn/codex-notification.ts'
import { maxErrorOutputLength, readErrorOutput } from '../turn/error-output.ts'
import { asRecord, firstString } from '../turn/fields.ts'
import { followCommands } from '../turn/follow-commands.ts'
import { isCommandOutputDeltaMethod, isReasoningDeltaMethod } from '../turn/progress.ts'
import { settlesWithin } from '../turn/settles-within.ts'
import { CodexActivity } from './activity.ts'
import { resolveMcpServerElicitation } from './elicitation.ts'
import { JsonRpcConnection, type JsonRpcId, type JsonRpcMessage, type RequestOptions } from './rpc.ts'
import { type CodexStderr, classifyCodexStderr } from './stderr.ts'

interface CodexAppServerOwner {
  /** Called for each message that shows that the agent is still working. */
  onActivity(reason: string): void
  onNotification(method: string, params: unknown): void
  /** Called when the last running shell command has ended. */
  onCommandsEnded(): void
  /** Called after a request from Codex was rejected, because Quillmere doesn't support it. */
  onRefused(method: string): void
  onStderr(found: Exclude<CodexStderr, { kind: 'suppress' }>): void
  /** Called when the process exits by itself, can't be started, or sends a message that can't be handled. */
  onFailure(error: Error): void
  log(level: LogLevel, event: string, details: object): void
}

/** One `codex app-server` process, with the exchange of messages over its standard input and output. */
export class CodexAppServer {
  readonly activity = new CodexActivity()
  readonly #process: LiveProcess
  readonly #followCommands: () => Promise<void>
  readonly #rpc: JsonRpcConnection
  readonly #owner: CodexAppServerOwner
  #ending: Promise<void> | undefined
  /** The last part of what the process has written to standard error. It may say why the process exits. */
  #errorOutput = ''

  constructor(launch: AgentLaunch, cwd: string, owner: CodexAppServerOwner) {
    this.#owner = owner
    const { command, args, viaNode } = launch.command()
    owner.log('info', 'session_spawn', { codexBinary: launch.binary, command, arg0: args[0], viaNode })
    const child = start(command, args, { cwd, env: launch.env, isAgent: true })
    this.#process = child
    this.#followCommands = followCommands(child, () => this.activity.commands.size > 0)
    this.#rpc = new JsonRpcConnection(child.stdin, child.stdout, {
      onAnswer: (method, message, countsAsActivity) => this.#noteAnswer(method, message, countsAsActivity),
      onMessage: (message) => this.#handleMessage(message),
      onUnreadable: (line) =>
        owner.log('warn', 'jsonrpc_parse_failed', { linePrefix: cutText(redactSecret(line), 500) }),
      onLateAnswer: (id) => owner.log('debug', 'jsonrpc_late_response_ignored', { id }),
      log: owner.log,
    })
    child.stderr.on('data', (chunk: string) => this.#handleStderr(chunk))
    child.exited.then(
      (exit) => this.#handleExit(exit),
      (error) => this.#handleExit(undefined, error),
    )
  }

  get pendingRequestCount(): number {
    return this.#rpc.pendingCount
  }

  async request(method: string, params: unknown, options?: RequestOptions): Promise<JsonRpcMessage> {
    if (this.#ending) throw new Error('Codex app-server session is not alive')
    return this.#rpc.request(method, params, options).catch((error) => this.#fail(error))
  }

  /** Rejects with a failed request's error. If writing failed because the process is exiting, waits for the exit and
   * rejects with its reason instead: "broken pipe" would explain nothing to the user. */
  async #fail(error: NodeJS.ErrnoException): Promise<never> {
    let exit: Exit | undefined
    const noteExit = (ended: Exit) => {
      exit = ended
    }
    if (error.code === 'EPIPE') await settlesWithin(1000, this.#process.exited.then(noteExit))
    throw exit ? exitError(exit, this.#errorOutput) : error
  }

  notify(method: string, params: unknown): void {
    this.#rpc.notify(method, params)
  }

  /** Ends the process and the shell commands that it has started. Resolves when all of them have exited. Pending
   * requests are rejected with `reason`. */
  end(reason: Error): Promise<void> {
    this.#ending ??= this.#end(reason)
    return this.#ending
  }

  async #end(reason: Error): Promise<void> {
    this.#rpc.failPending(new Error(redactedMessage(reason, 'Codex request failed')))
    // Close the standard input first. Codex then saves its conversations, kills its shell commands and exits.
    await this.#process.end({ ask: () => this.#process.stdin.end() })
    this.activity.commands.clear()
  }

  kill(): void {
    this.#process.kill()
  }

  #handleExit(exit: Exit | undefined, startError?: Error): void {
    if (this.#ending) return
    const code = exit?.code ?? 'unknown'
    if (startError) this.#owner.log('error', 'process_error', { error: startError.message })
    else this.#owner.log('warn', 'process_exit', { code })
    this.#owner.onFailure(startError ?? exitError(exit, this.#errorOutput))
  }

  #noteAnswer(method: string, { id, error, result }: JsonRpcMessage, countsAsActivity: boolean): void {
    if (countsAsActivity) this.#owner.onActivity(`jsonrpc:response:${method}`)
    if (error) this.#owner.log('error', 'jsonrpc_response_error', { id, error: safeLogSummary(error, 700) })
    else
      this.#owner.log('debug', 'jsonrpc_response_received', {
        id,
        resultSummary: safeLogSummary(result, 700),
      })
  }

  #handleMessage(message: JsonRpcMessage): void {
    const { id, params } = message
    const method = message.method && normalizeCodexMethod(message.method)
    this.#owner.onActivity(`jsonrpc:${method ?? 'message'}`)
    if (!method) return
    this.#noteMessage(method, message)
    try {
      if (id !== undefined) this.#answerRequest(id, method, params)
      else {
        const command = this.activity.follow(method, params)
        if (command) void this.#followCommands()
        this.#owner.onNotification(method, params)
        if (command === 'ended' && this.activity.commands.size === 0) this.#owner.onCommandsEnded()
      }
    } catch (error) {
      this.#owner.log('error', 'jsonrpc_handle_failed', {
        method,
        id,
        error: error instanceof Error ? error.message : String(error),
        paramsSummary: safeLogSummary(params, 500),
      })
      const unknown = 'Codex bridge failed while handling app-server event.'
      this.#owner.onFailure(error instanceof Error ? error : new Error(unknown))
    }
  }

  /** Logs a message from Codex. Messages with a small piece of streamed text are only counted, because an entry for
   * each would fill the log. */
  #noteMessage(method: string, { id, params }: JsonRpcMessage): void {
    const counter = streamCounter(method)
    if (!counter) {
      const paramsSummary = safeLogSummary(withoutItemContent(params), 900)
      this.#owner.log('debug', 'jsonrpc_notification_received', { method, id, paramsSummary })
      return
    }
    const piece = firstString(asRecord(params).delta, asRecord(params).text)
    recordMainPerfCounter(`jsonrpc.notification.${counter}`)
    recordMainPerfCounter(`jsonrpc.notification.${counter}_chars`, piece?.length ?? 0)
  }

  /** Responds to a request from Codex. Every request needs a response, even an unsupported one: the agent waits for it
   * without a timeout. */
  #answerRequest(id: JsonRpcId, method: string, params: unknown): void {
    if (method !== 'mcpServer/elicitation/request') {
      this.#rpc.reject(id, `Unsupported Quillmere app-server request: ${method}`)
      const paramsSummary = safeLogSummary(params, 500)
      this.#owner.log('warn', 'server_request_rejected', { method, paramsSummary })
      this.#owner.onRefused(method)
      return
    }
    const answer = resolveMcpServerElicitation(params)
    this.#rpc.respond(id, answer)
    const { action } = answer
    const paramsSummary = safeLogSummary(params, 700)
    this.#owner.log('info', 'server_request_resolved', { method, action, paramsSummary })
    this.#owner.onActivity(`resolved:${method}:${action}`)
  }

  #handleStderr(chunk: string): void {
    // Codex writes a single line in several pieces.
    this.#errorOutput = `${this.#errorOutput}${chunk}`.slice(-maxErrorOutputLength)
    const text = readErrorOutput(chunk)
    if (!text) return
    const found = classifyCodexStderr(text)
    switch (found.kind) {
      case 'suppress':
        recordMainPerfCounter('codex.stderr.suppressed')
        this.#owner.log('debug', 'process_stderr_suppressed', { reason: found.reason, text })
        return
      case 'info': {
        recordMainPerfCounter('codex.stderr.downgraded')
        const reason = 'recoverable_tool_timeout_validation'
        this.#owner.log('info', 'process_stderr_downgraded', { reason, text })
        break
      }
      case 'error':
        this.#owner.log('warn', 'process_stderr', { text })
    }
    this.#owner.onStderr(found)
  }
}

const exitError = (exit: Exit | undefined, errorOutput: string) =>
  new Error(
    lastErrorMessage(readErrorOutput(errorOutput)) ??
      `Codex app-server exited with code ${exit?.code ?? 'unknown'}`,
  )

/** Returns the parameters of a message without the agent's texts and the output of its shell commands, which don't
 * belong in the log. */
function withoutItemContent(params: unknown): object {
  const { item, turn, ...others } = asRecord(params)
  const { id, type, status } = asRecord(item)
  return {
    ...others,
    item: item && { id, type, status },
    turn: turn && { ...asRecord(turn), items: undefined },
  }
}

function streamCounter(method: string): string | undefined {
  if (method === 'item/agentMessage/delta') return 'agent_delta'
  if (!isCommandOutputDeltaMethod(method) && !isReasoningDeltaMethod(method)) return undefined
  return method.replace(/[^A-Za-z0-9]+/g, '_').toLowerCase()
}
