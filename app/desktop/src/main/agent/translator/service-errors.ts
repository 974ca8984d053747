/** Interprets the error responses of model services, which are worded in many ways. */
import type { IncomingHttpHeaders, IncomingMessage } from 'node:http'
import { text } from 'node:stream/consumers'
import { cutText } from '@quillmere/domain/text'
import { extractErrorMessage } from '../../network/error-message.ts'
import { failure, type ResponsesEvent } from './answer.ts'
import { minContextWindow } from './model-quirks.ts'

export class ModelServiceError extends Error {
  readonly status: number
  /** Number of seconds that the service wants us to wait before the next request. */
  readonly pause: number | undefined
  constructor(status: number, words: string, pause?: number) {
    super(words)
    this.status = status
    this.pause = pause
  }
}

/** Thrown if the service can't be reached at the moment, but probably can be when the network is back. */
export class OutageError extends Error {}

export const isSuccess = ({ statusCode = 0 }: IncomingMessage): boolean =>
  statusCode >= 200 && statusCode < 300

export async function readModelServiceError(response: IncomingMessage): Promise<ModelServiceError> {
  const { statusCode = 0, headers } = response
  const said = await text(response).catch(() => '')
  return new ModelServiceError(statusCode, extractErrorMessage(said, statusCode), pauseOf(headers, said))
}

export type ServiceError = { code?: unknown; message?: unknown } | string

/** HTTP statuses by the names that some services use for them. */
const statuses: Record<string, number> = {
  invalid_prompt: 400,
  context_length_exceeded: 413,
  insufficient_quota: 429,
  rate_limit_exceeded: 429,
}

/** Returns the error from a response with a successful status. A service that has begun to answer can report an error
 * only within its answer. Other responses contain no answer at all, such as a web page. */
export function errorInResponse(said: string, error?: ServiceError | null): ModelServiceError {
  if (!error) {
    const words = said.replace(/<(script|style)\b.*?<\/\1>|<[^>]*>/gs, ' ').replace(/\s+/g, ' ')
    return new ModelServiceError(
      200,
      `The model service gave no answer, only this: ${cutText(words.trim(), 500)}`,
    )
  }
  const { code } = typeof error === 'string' ? { code: undefined } : error
  const status = Number(code) >= 400 ? Number(code) : (statuses[String(code)] ?? 500)
  const words = typeof error === 'string' ? error : JSON.stringify(error)
  return new ModelServiceError(status, extractErrorMessage(words, status), pauseOf({}, said))
}

/** Throws if the response is a web page. Some addresses respond to every request with a page of their own. */
export async function assertNotHtml(response: IncomingMessage): Promise<void> {
  if (response.headers['content-type']?.includes('html')) throw errorInResponse(await text(response))
}

function pauseOf(headers: IncomingHttpHeaders, said: string): number | undefined {
  const after = headers['retry-after']
  if (after)
    return Number(after) >= 0
      ? Number(after)
      : Math.max(0, (Date.parse(after) - Date.now()) / 1000) || undefined
  const [, minutes = 0, count = 0, unit] =
    /(?:\bagain in|\bretry (?:in|after)|retryDelay"?:) *"?(?:(\d+) ?m(?!s)(?:in\w*)? ?)?(?:(\d+(?:\.\d+)?) ?(ms|s))?/i.exec(
      said,
    ) ?? []
  return Number(minutes) * 60 + Number(count) / (unit === 'ms' ? 1000 : 1) || undefined
}

const windows = [
  /\bn_ctx\b\D{0,5}(\d{4,})/,
  /(?<!(?:array|string) with )max(?:imum)? (?:(?:context|prompt|input|sequence|model)[ _]?)?(?:length|size|window|tokens)(?: of| is|:)* ?(\d[\d,]{2,}\d)/i,
  /(\d[\d,]{2,}\d) (?:tokens? )?max(?:imum)?\b/i,
  /(?:context (?:size|length|window)|token limit|tokens allowed)[^\d.]{0,20}(\d[\d,]{2,}\d)/i,
  // Number of tokens that an account may send in a minute.
  /request too large.*limit:? (\d+)/i,
  /(?:\bless than|must be <=) ?(\d[\d,]{2,}\d)\b.{0,12}\b(?:tokens|given)/i,
  /input length should be \[\d+, ?(\d+)\]/i,
]
const tooLong =
  /context_length_exceeded|exceed_context|context (?:size|length|window)\b.{0,20}\bexceeded|greater than the context length|(?:prompt|input|request|messages?|conversation)\b.{0,40}\b(?:too long|exceeds?)\b.{0,60}(?:token|length|context|$)|超长/i

/** Returns an object if the conversation is too long for its model, with the context window if the message names it.
 * Returns undefined for any other error. */
export function lengthRefused({
  status,
  message,
}: ModelServiceError): { contextWindow?: number } | undefined {
  // A server on the user's own machine may report this as an internal error, or without a code.
  const isAboutLength =
    [400, 413, 422, 500].includes(status) || (status === 429 && /request too large/i.test(message))
  if (!isAboutLength) return undefined
  const found = windows.map((pattern) => pattern.exec(message)?.[1]).find(Boolean)
  if (!found && status !== 413 && !tooLong.test(message)) return undefined
  return found ? { contextWindow: Number(found.replaceAll(',', '')) } : {}
}

/** True if the account has no balance left. Some services report that with the status of a rate limit. */
const isAccountEmpty = ({ message, pause }: ModelServiceError): boolean =>
  /insufficient|arrear|余额|欠费/i.test(message) || (!pause && /quota|billing|credit/i.test(message))

/** Failures of a turn's requests since the last successful one. */
export interface RetryState {
  failures: number
  pauses: number
  /** Total waiting time in seconds. */
  waited: number
  /** Time by which the agent has certainly retried. */
  until: number
}

const maxWaitSeconds = 15 * 60
/** Returns the seconds until the next retry. Codex retries at most 100 times, so pauses of 5 seconds would cover only
 * about half of the maximum wait. */
const outagePause = ({ waited }: RetryState) => (waited < 60 ? 5 : 10)
const maxFailures = 4

export const waitingForNetwork = 'Waiting for the network.'

/** Returns the event that reports an error to the agent. The agent either retries after the time that it reads from
 * the message, or gives up with the service's own message. */
export function reportFailure(error: Error, retryState: RetryState): ResponsesEvent {
  const words = /[.!?。]$/.test(error.message) ? error.message : `${error.message}.`
  const again = (seconds: number, reason: string) => {
    retryState.waited += seconds
    retryState.until = Date.now() + (seconds + 60) * 1000
    return failure(`${reason} Will try again in ${Math.ceil(seconds)}s.`, 'rate_limit_exceeded')
  }
  retryState.until = 0
  // With this code, Codex shows the message and doesn't retry.
  const forGood = failure(words, 'invalid_prompt')
  if (error instanceof OutageError) {
    const seconds = outagePause(retryState)
    return retryState.waited + seconds > maxWaitSeconds ? forGood : again(seconds, waitingForNetwork)
  }
  if (error instanceof ModelServiceError) {
    const length = lengthRefused(error)
    if (length) {
      const { contextWindow = minContextWindow } = length
      return contextWindow < minContextWindow ? forGood : failure(words, 'context_length_exceeded')
    }
    const { status, pause = 0 } = error
    if (status === 429 || (pause && status >= 500)) {
      // Some services repeatedly ask for too short a pause.
      const seconds = Math.max(pause, Math.min(2 ** retryState.pauses++, 60))
      if (isAccountEmpty(error) || retryState.waited + seconds > maxWaitSeconds) return forGood
      return again(seconds, "The model's provider has asked for a pause.")
    }
    if (status < 500 && status !== 408) return forGood
  }
  return retryState.failures < maxFailures ? again(2 ** retryState.failures++, words) : forGood
}
