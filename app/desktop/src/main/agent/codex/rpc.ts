import type { Readable, Writable } from 'node:stream'
import type { LogLevel } from '@quillmere/domain/shell-records'
import { wellFormed } from '@quillmere/domain/text'
import { safeLogSummary } from '../../shell/log.ts'
import { readJsonLines } from '../turn/json-lines.ts'

export type JsonRpcId = number | string

/** A JSON-RPC message, without the version field. One message is sent on each line. */
export interface JsonRpcMessage {
  id?: JsonRpcId
  method?: string
  params?: unknown
  result?: unknown
  error?: { code?: number; message?: string }
}

export interface RequestOptions {
  timeoutMs?: number
  /** False for requests that Codex answers even when the agent is stuck. A response to them is no sign of progress. */
  countsAsActivity?: boolean
}

/** Callbacks for received messages, called in the order of the messages. */
interface JsonRpcOwner {
  onAnswer(method: string, message: JsonRpcMessage, countsAsActivity: boolean): void
  /** Called for each notification and each request from Codex. Only requests have an ID. */
  onMessage(message: JsonRpcMessage): void
  /** Called for a line that isn't a JSON object. */
  onUnreadable(line: string): void
  /** Called for a response that arrives too late, for example after the request's timeout. */
  onLateAnswer(id: number): void
  /** Logs each message that is sent, and errors in sending. */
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

/** Exchanges JSON-RPC messages with a child process over its standard input and output, and assigns the responses to
 * their requests. */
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

  /** Sends a request and returns the whole response message. Rejects if the response is an error, if the request can't
   * be written, or after a timeout. */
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

  /** Rejects all pending requests. Called before the process ends, because no response will arrive any more. */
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

/** Returns the message as a line of JSON. Replaces incomplete surrogate pairs (halves of a character such as an emoji)
 * in strings. A strict parser would reject the whole line, and the request would never get a response. */
const toLine = (message: JsonRpcMessage): string =>
  `${JSON.stringify(message, (_, value) => (typeof value === 'string' ? wellFormed(value) : value))}\n`
