// One call as the routes see it, and how they refuse it.
import type { z } from 'zod'
import type { Tables } from './store.ts'

/** Refuses a call with a sentence that the page shows as it stands. */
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
  /** The path's segments that the route leaves open. */
  ids: string[]
  query: URLSearchParams
  /** The body, once it has the right form. */
  read<Schema extends z.ZodType>(schema: Schema): z.output<Schema>
  /** Does this when the answer turns out not to have reached the client. */
  onLost(undo: () => void): void
}

export interface Call extends PublicCall {
  user: Tables['users']
  sessionId: string
}

/** An answer that is no JSON record: a page, a file, or a stream of pieces. */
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

/** Keyed by method and path, ":" standing for one segment. The changes that a route makes before its first
 * wait are kept all or none. */
export type PublicRoutes = Record<string, (call: PublicCall) => unknown>
export type Routes = Record<string, (call: Call) => unknown>
