// Defines the types for the handlers of API requests.
import type { z } from 'zod'
import type { Tables } from './store.ts'

/** An error that rejects a request. The page shows its message unchanged. */
export class HttpError extends Error {
  status: number
  code: string | undefined
  constructor(status: number, message: string, code?: string) {
    super(message)
    this.status = status
    this.code = code
  }
}

export interface PublicCall {
  /** The path segments that are in the position of a ":" in the route, such as the project's id. */
  ids: string[]
  query: URLSearchParams
  /** Returns the validated body, or throws an error with status 400. */
  read<Schema extends z.ZodType>(schema: Schema): z.output<Schema>
  /** Registers a function that undoes the request's changes. It runs if the connection ends before the client has
   * received the response. */
  onLost(undo: () => void): void
}

export interface Call extends PublicCall {
  user: Tables['users']
  sessionId: string
}

/** A response that is no JSON record: a web page, a file or a stream. */
export class Reply {
  status: number
  headers: Record<string, string>
  body: string | Uint8Array | ((signal: AbortSignal) => AsyncIterable<string | Uint8Array>)
  constructor(body: Reply['body'], headers: Record<string, string>, status = 200) {
    this.body = body
    this.headers = headers
    this.status = status
  }
}

/** Handlers of requests that need no sign-in, by method and path. In a path, ":" matches any one segment. The changes
 * that a handler makes before its first `await` are saved together or not at all. */
export type PublicRoutes = Record<string, (call: PublicCall) => unknown>
export type Routes = Record<string, (call: Call) => unknown>
