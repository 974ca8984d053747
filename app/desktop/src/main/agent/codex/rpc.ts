import type { Readable, Writable } from 'node:stream'
import type { LogLevel } from '@quillmere/domain/shell-records'
import { wellFormed } from '@quillmere/domain/text'
import { safeLogSummary } from '../../shell/log.ts'
import { readJsonLines } from '../turn/json-lines.ts'

export type JsonRpcId = number | string

/** One JSON object a line, without a version member. */
export interface JsonRpcMessage {
  id?: JsonRpcId
  method?: string
  params?: unknown
  result?: unknown
  error?: { code?: number; message?: string }
}

export interface RequestOptions {
  timeoutMs?: number
  /** False for a question that says nothing about the agent's work. */
  countsAsActivity?: boolean
}

/** What the connection tells its owner, in the order in which the lines came. */
interface JsonRpcOwner {
  /** An answer to a request came in. */
  onAnswer(method: string, message: JsonRpcMessage, countsAsActivity: boolean): void
  /** A message of the other side's own: a notification, or a request when it has an id. */
  onMessage(message: JsonRpcMessage): void
  /** A line that is no JSON object. */
  onUnreadable(line: string): void
  /** An answer that nobody waits for any more. */
  onLateAnswer(id: number): void
  /** What is sent, and what could not be. */
  log(level: LogLevel, event: string, details: object): void
}

class JsonRpcTimeoutError extends Error {}

interface PendingRequest {
  method: string
  countsAsActivity: boolean
  resolve: (message: JsonRpcMessage) => void
  reject: (error: Error) => void
  timeout?: NodeJS.Timeout
}

/** Requests, answers and notifications over a child's standard streams. Knows nothing of what they mean. */
export class JsonRpcConnection {
  readonly #pending = new Map<number, PendingRequest>()
  readonly #input: Writable
  readonly #owner: JsonRpcOwner
  #lastId = 0

  constructor(input: Writable, output: Readable, owner: JsonRpcOwner) {
    this.#input = input
    this.#owner = owner
    readJsonLines(
      output,
      (message) => this.#receive(message),
      (line) => owner.onUnreadable(line),
    )
  }

  get pendingCount(): number {
    return this.#pending.size
  }

  /** Gives the whole answer. Fails with the other side's own words, a write error or a time-out. */
  request(method: string, params?: unknown, options: RequestOptions = {}): Promise<JsonRpcMessage> {
    const id = ++this.#lastId
    return new Promise((resolve, reject) => {
      const request: PendingRequest = {
        method,
        countsAsActivity: options.countsAsActivity ?? true,
        resolve,
        reject,
      }
      this.#pending.set(id, request)
      const fail = (error: Error) => {
        if (this.#take(id) === request) reject(error)
      }
      const { timeoutMs } = options
      if (timeoutMs)
        request.timeout = setTimeout(
          () => fail(new JsonRpcTimeoutError(`Codex ${method} request timed out after ${timeoutMs}ms`)),
          timeoutMs,
        )
      this.#write({ method, id, params }, (error) => {
        if (this.#pending.get(id) === request)
          this.#owner.log('error', 'jsonrpc_request_write_failed', { id, method, error: error.message })
        fail(error)
      })
      const paramsSummary = safeLogSummary(params, 1200)
      this.#owner.log('debug', 'jsonrpc_request_sent', { id, method, paramsSummary })
    })
  }

  notify(method: string, params: unknown): void {
    const paramsSummary = safeLogSummary(params, 700)
    this.#owner.log('debug', 'jsonrpc_notification_sent', { method, paramsSummary })
    this.#write({ method, params })
  }

  respond(id: JsonRpcId, result: unknown): void {
    const resultSummary = safeLogSummary(result, 700)
    this.#owner.log('debug', 'jsonrpc_server_request_response_sent', { id, resultSummary })
    this.#write({ id, result })
  }

  reject(id: JsonRpcId, message: string): void {
    this.#owner.log('warn', 'jsonrpc_server_request_rejection_sent', { id, message })
    this.#write({ id, error: { code: -32601, message } })
  }

  /** Nothing more will be answered. */
  failPending(error: Error): void {
    for (const id of [...this.#pending.keys()]) this.#take(id)?.reject(error)
  }

  #take(id: number): PendingRequest | undefined {
    const request = this.#pending.get(id)
    this.#pending.delete(id)
    clearTimeout(request?.timeout)
    return request
  }

  #write(message: JsonRpcMessage, onError?: (error: Error) => void): void {
    this.#input.write(toLine(message), (error) => {
      if (error) onError?.(error)
    })
  }

  #receive(message: JsonRpcMessage): void {
    if (typeof message.id === 'number' && message.method === undefined) this.#answer(message.id, message)
    else this.#owner.onMessage(message)
  }

  #answer(id: number, message: JsonRpcMessage): void {
    const request = this.#take(id)
    if (!request) {
      this.#owner.onLateAnswer(id)
      return
    }
    this.#owner.onAnswer(request.method, message, request.countsAsActivity)
    if (message.error) request.reject(new Error(message.error.message || 'Codex request failed'))
    else request.resolve(message)
  }
}

/** A text with half a character in it would never be answered: strict readers refuse the whole line. */
const toLine = (message: JsonRpcMessage): string =>
  `${JSON.stringify(message, (_, value) => (typeof value === 'string' ? wellFormed(value) : value))}\n`
