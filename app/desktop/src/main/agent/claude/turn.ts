import { randomUUID } from 'node:crypto'
import type {
  AgentProgressLevel,
  AgentTurnRuntimeEvent,
  AgentTurnRuntimeState,
} from '@quillmere/domain/agent-turn'
import type { LogLevel } from '@quillmere/domain/shell-records'
import { cutText } from '@quillmere/domain/text'
import { redactedMessage, redactSecret } from '../../shell/redaction.ts'
import { startTurnClock, type TurnClock, type TurnSilence } from '../turn/clock.ts'
import { AgentTurnCoordinator } from '../turn/coordinator.ts'
import { longestErrorOutput, readErrorOutput } from '../turn/error-output.ts'
import { fields, firstText, text } from '../turn/fields.ts'
import type { AgentTurnCallbacks, SessionTurnResult } from '../types.ts'
import { ClaudeAnswer } from './answer.ts'
import { claudeCodeExitMessage, readClaudeContentText, readClaudeResultError } from './messages.ts'

/** What a turn needs of the session that runs it. */
export interface ClaudeTurnHost {
  readonly taskId: string
  /** The CLI can go over to another one in the middle of a turn. */
  threadId: () => string | undefined
  useThread(threadId: string): void
  log(level: LogLevel, event: string, details: Record<string, unknown>): void
  /** Nothing more happens in the turn; its result follows. */
  onSettled(turn: ClaudeTurn): void
}

/** One prompt and what the CLI says to it. */
export class ClaudeTurn {
  readonly turnId = `claude-turn-${randomUUID()}`
  readonly result: Promise<SessionTurnResult>
  readonly clock: TurnClock
  /** The CLI has told of its work. Another program in its place says nothing that we understand. */
  hasBegun = false
  readonly #host: ClaudeTurnHost
  readonly #callbacks: AgentTurnCallbacks
  readonly #coordinator: AgentTurnCoordinator
  readonly #answer = new ClaudeAnswer()
  readonly #events: string[] = []
  #errorOutput = ''
  #lastResult: Record<string, unknown> | undefined
  #resolve!: (result: SessionTurnResult) => void
  #reject!: (error: Error) => void
  #settled = false

  constructor(host: ClaudeTurnHost, callbacks: AgentTurnCallbacks) {
    this.#host = host
    this.#callbacks = callbacks
    this.result = new Promise((resolve, reject) => {
      this.#resolve = resolve
      this.#reject = reject
    })
    this.clock = startTurnClock({
      reason: 'turn created',
      onWait: (silence) => this.#reportWaiting(silence),
      onStalled: (silence) => this.#reportStalled(silence),
    })
    this.#coordinator = new AgentTurnCoordinator({
      scope: callbacks.runtimeScope ?? { kind: 'task', entityId: host.taskId },
      runId: randomUUID(),
      rootThreadId: host.threadId(),
      startedAt: this.clock.startedAt,
    })
    this.#emitRuntime(this.#coordinator.startEvent())
    this.#emitRuntime(this.#coordinator.setRootTurnId(this.turnId))
  }

  snapshot(): AgentTurnRuntimeState {
    return this.#coordinator.snapshot()
  }

  /** The agent has said its last word; its process only has to end. */
  get isAnswered(): boolean {
    return this.#lastResult !== undefined
  }

  markStopping(): void {
    this.#emitRuntime(this.#coordinator.markStopping())
  }

  // What comes from the CLI

  handleEvent(event: Record<string, unknown>): void {
    if (this.#settled) return
    this.hasBegun = true
    this.clock.active(`claude:${text(event.type) ?? 'event'}`)
    const threadId = firstText(event.session_id)
    if (threadId) this.#host.useThread(threadId)
    if (event.type === 'assistant') this.#readMessage(event)
    if (event.type === 'result') {
      this.#lastResult = event
      if (!this.#answer.text.trim() && !readClaudeResultError(event))
        this.#appendAnswer('result', text(event.result) ?? '')
    }
    if (event.type === 'system' && event.subtype === 'init')
      this.emitProgress('info', 'Claude Code initialized.')
    if (event.type === 'system' && event.subtype === 'api_retry') this.#noteRetry(event)
  }

  #noteRetry({ attempt, max_retries, error_status, error }: Record<string, unknown>): void {
    const reason = firstText(error) ?? error_status
    const activity = `Reconnecting... ${attempt}/${max_retries}${reason ? `: ${reason}` : ''}`
    const method = 'runtime/reconnecting'
    this.#emitRuntime(this.#coordinator.handleNotification({ method, turnId: this.turnId, activity }).event)
    this.#callbacks.onReconnect?.(activity)
  }

  #readMessage(event: Record<string, unknown>): void {
    // The words of a sub-agent are for the main agent only.
    if (typeof event.parent_tool_use_id === 'string') return
    const message = fields(event.message)
    // The CLI's own words for a failure, which the result repeats.
    if (message.model === '<synthetic>') return
    const id = firstText(message.id, event.message_id) ?? `assistant-${this.#answer.messageCount}`
    this.#appendAnswer(id, readClaudeContentText(message.content))
  }

  #appendAnswer(messageId: string, message: string): void {
    const delta = this.#answer.append(messageId, message)
    if (!delta) return
    this.clock.active('claude assistant delta')
    // Without a thread id: the main agent keeps the one that it began with.
    const route = this.#coordinator.handleNotification({
      method: 'item/agentMessage/delta',
      turnId: this.turnId,
      activity: 'Receiving assistant response',
    })
    this.#emitRuntime(route.event)
    this.#callbacks.onAssistantDelta?.({ taskId: this.#host.taskId, delta, threadId: this.#host.threadId() })
  }

  handleErrorOutput(chunk: string): void {
    if (this.#settled) return
    if (this.#errorOutput.length < longestErrorOutput) this.#errorOutput += chunk
    const line = readErrorOutput(chunk)
    if (!line) return
    this.clock.active('claude stderr')
    this.#host.log('warn', 'claude_code_stderr', { text: line })
    this.emitProgress('info', line)
  }

  // What the user sees meanwhile

  emitProgress(level: AgentProgressLevel, message: string): void {
    const line = redactSecret(message)
    this.clock.active(`progress:${cutText(line, 96)}`)
    this.#tell(level, line)
  }

  #tell(level: AgentProgressLevel, message: string, terminal?: true): void {
    this.#events.push(message)
    this.#sendProgress(level, message, terminal)
  }

  #sendProgress(level: AgentProgressLevel, message: string, terminal?: true): void {
    const { taskId, threadId } = this.#host
    this.#callbacks.onProgress?.({ taskId, level, message, terminal, threadId: threadId() })
  }

  #reportWaiting({ idleSeconds, remainingSeconds }: TurnSilence): void {
    this.#emitRuntime(this.#coordinator.markWaiting())
    this.#tell(
      'info',
      `Still waiting for Claude Code. No new progress for ${idleSeconds}s; final timeout in about ${remainingSeconds}s.`,
    )
  }

  #reportStalled({ idleSeconds }: TurnSilence): void {
    this.#emitRuntime(this.#coordinator.markStalled())
    const { lastActivityReason } = this.clock
    this.#tell(
      'error',
      `Claude Code has not reported progress for ${idleSeconds}s. You can continue waiting or stop this turn. Last activity: ${lastActivityReason}`,
    )
  }

  #emitRuntime(event: AgentTurnRuntimeEvent | undefined): void {
    if (event) this.#callbacks.onRuntimeEvent?.(event)
  }

  // How it ends

  /** The process has ended well. That says nothing of the turn: the CLI tells of most failures in words only. */
  complete(): void {
    if (this.#settled) return
    const error = this.#lastResult && readClaudeResultError(this.#lastResult)
    if (error) {
      this.fail(new Error(claudeCodeExitMessage(0, readErrorOutput(this.#errorOutput), '', error)))
      return
    }
    this.#emitRuntime(
      this.#coordinator.handleNotification({
        method: 'turn/completed',
        turnId: this.turnId,
        activity: 'Agent turn completed',
      }).event,
    )
    this.#settle()
    const finalMessage = this.#answer.text.trim()
    this.#host.log('info', 'claude_code_turn_completed', this.#details())
    this.#events.push('turn completed')
    this.#sendProgress('success', 'Claude Code turn completed.', true)
    this.#resolve({ events: this.#events, turnId: this.turnId, ...(finalMessage && { finalMessage }) })
  }

  /** Notes that the process has ended badly, and gives the sentence for it. */
  reportExit(code: number | null): string {
    const standardError = readErrorOutput(this.#errorOutput)
    const answer = redactSecret(this.#answer.text).trim()
    this.#host.log('error', 'claude_code_process_exit', {
      code,
      stderr: standardError,
      stdoutMessagePrefix: cutText(answer, 500),
      finalMessageLength: answer.length,
    })
    const error = this.#lastResult && readClaudeResultError(this.#lastResult)
    return claudeCodeExitMessage(code, standardError, answer, error)
  }

  cancel(message = 'Claude Code turn cancelled by user.'): void {
    if (this.#settled) return
    if (this.#coordinator.phase !== 'cancelled')
      this.#emitRuntime(this.#coordinator.markAllCancelled('Agent turn stopped'))
    this.#end('info', message)
  }

  fail(error: unknown): void {
    if (this.#settled) return
    const message = redactedMessage(error, 'Failed to start Claude Code.')
    if (this.#coordinator.phase !== 'failed') this.#emitRuntime(this.#coordinator.markAllFailed(message))
    this.#end('error', message)
  }

  #end(level: 'info' | 'error', message: string): void {
    this.#settle()
    this.#host.log(level, level === 'error' ? 'claude_code_turn_failed' : 'claude_code_turn_interrupted', {
      error: message,
      ...this.#details(),
    })
    this.#tell(level, message, true)
    this.#reject(new Error(message))
  }

  #settle(): void {
    this.#settled = true
    this.clock.stop()
    this.#host.onSettled(this)
  }

  #details() {
    return { finalMessageLength: this.#answer.text.trim().length, eventCount: this.#events.length }
  }
}
