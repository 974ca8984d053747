import { buildSettings } from '@quillmere/domain/build-settings'
import type { ApiEnvironment, ApiRuntimeConfig } from '@quillmere/domain/shell-records'
import { createSignal } from 'solid-js'
import { getBridge } from '../lib/bridge.ts'
import { type LogDetails, type LogLevel, logRendererEvent, messageOf } from '../lib/log.ts'
import { sleep } from '../lib/timeout.ts'
import { currentLanguage } from '../text/t.ts'

const API_BASE_URLS = {
  stage: buildSettings.apiBaseUrls.stage || 'https://stage-api.quillmere.localhost/v1',
  production: buildSettings.apiBaseUrls.production || 'https://api.quillmere.localhost/v1',
}
/** Only for a page that was opened without the desktop application. */
const browserFallbackConfig: ApiRuntimeConfig = {
  environment: 'stage',
  baseUrl: API_BASE_URLS.stage,
  source: 'default',
  knownBaseUrls: API_BASE_URLS,
}

let config: Promise<ApiRuntimeConfig> | undefined
let requests = 0

/** Nothing until the configuration has been read. */
const [apiEnvironment, setApiEnvironment] = createSignal<ApiEnvironment>()

export { apiEnvironment }

/** An answer holds as long as the page. A failure is not kept: the next caller asks again, and nobody's
 * password goes to another host meanwhile. */
export function getApiRuntimeConfig(): Promise<ApiRuntimeConfig> {
  config ??= readApiRuntimeConfig().catch((error) => {
    config = undefined
    throw error
  })
  return config
}

async function readApiRuntimeConfig(): Promise<ApiRuntimeConfig> {
  const answer = (await getBridge()?.config.getApiConfig()) ?? browserFallbackConfig
  setApiEnvironment(answer.environment)
  return answer
}

/** The service itself refuses a call; `message` is its own sentence, where it has one. Whoever else answers in its place,
 * such as the gateway of a company, says nothing about sessions and records. */
export class ApiRequestError extends Error {
  override name = 'ApiRequestError'
  readonly status: number
  readonly statusText: string
  /** As the caller gave it, without the base address. */
  readonly path: string

  constructor(message: string, response: Response, path: string) {
    super(message, { cause: response })
    this.status = response.status
    this.statusText = response.statusText
    this.path = path
  }
}

export const isAuthApiError = (error: unknown): boolean =>
  error instanceof ApiRequestError && (error.status === 401 || error.status === 403)

/** Somebody before the cloud has refused the call: for what it says or how much, or because nothing gets through. */
export const isRejectedByProxy = (error: unknown): boolean =>
  error instanceof CloudUnreachableError &&
  error.cause instanceof Response &&
  error.cause.status < 500 &&
  !isBadTime(error.cause.status)

const isBadTime = (status: number): boolean => [408, 429].includes(status)

/** The record was ended on another machine, or is not this user's any more. */
export const isNotFoundError = (error: unknown): boolean =>
  error instanceof ApiRequestError && error.status === 404

const unreachable = {
  'en-US': 'Quillmere cannot be reached. Check your network connection.',
  'zh-CN': '无法连接 Quillmere，请检查网络连接。',
}

const outages = new Set<string>()
/** Whether a notice is over once the cloud answers again. */
export const isUnreachableNotice = (notice: string): boolean => outages.has(notice)

/** A call that did not reach the cloud, came at a bad time for it, or was answered by somebody in its place. Nobody knows
 * whether it was done. */
export class CloudUnreachableError extends Error {
  override name = 'CloudUnreachableError'
  constructor(message: string, cause: unknown) {
    super(message, { cause })
    outages.add(message)
  }
}

/** Where one kind of call never gets through, others do: they must not count as the cloud's return at once, or all that
 * follows a return would be asked again and again. */
const RETURN_COOLDOWN_MS = 30_000
/** From when on an answer of the cloud is its return. */
let returnsFrom = Number.POSITIVE_INFINITY
let returnedAt = Number.NEGATIVE_INFINITY

const awaitReturn = (since: number): void => {
  returnsFrom = Math.min(returnsFrom, since + RETURN_COOLDOWN_MS)
}

/** The browser's own words for a missing network mean nothing to a user. */
function notReached(cause: unknown): CloudUnreachableError {
  // The first return after an outage counts at once.
  awaitReturn(returnedAt)
  return new CloudUnreachableError(unreachable[currentLanguage()], cause)
}

const [cloudReturns, countReturn] = createSignal(0)
const [refusedSessions, countRefusal] = createSignal(0)

export {
  /** Changes when the cloud answers after a call that did not reach it. */
  cloudReturns,
  /** Changes with every call that the cloud has refused to this session. */
  refusedSessions,
}

export const joinApiUrl = (baseUrl: string, path: string): string =>
  `${baseUrl.replace(/\/+$/, '')}${path.startsWith('/') ? '' : '/'}${path}`

/** Timers ask the same every few seconds or every minute: an answer so soon after the last one is not written down, until
 * one fails. */
const ASKED_AGAIN_MS = 120_000
/** When each question was answered last. */
const answeredAt = new Map<string, number>()

const isQuestion = (method: string, path: string) => method === 'GET' || path === '/remote-commands/sync'

/** Sends a request to the cloud and answers whatever comes back, whatever its status. */
export async function apiFetch(path: string, init: RequestInit = {}): Promise<Response> {
  const { baseUrl, environment } = await getApiRuntimeConfig()
  const url = joinApiUrl(baseUrl, path)
  const request = {
    requestId: `api-${Date.now()}-${++requests}`,
    environment,
    method: (init.method ?? 'GET').toUpperCase(),
    path,
    url,
  }
  const headers = new Headers(init.headers)
  const version = getBridge()?.version.trim()
  if (version && !headers.has('x-quillmere-client-version'))
    headers.set('x-quillmere-client-version', version)

  const question = isQuestion(request.method, path) && `${request.method} ${path}`
  const started = performance.now()
  const isRepeated = question && started - (answeredAt.get(question) ?? -Infinity) < ASKED_AGAIN_MS
  if (question) answeredAt.delete(question)
  if (!isRepeated)
    log('info', 'api_request_started', {
      ...request,
      hasBody: Boolean(init.body),
      bodyLength: requestBodyLength(init.body),
      hasAuthorizationHeader: headers.has('authorization'),
    })
  const durationMs = () => Math.round(performance.now() - started)
  try {
    const response = await send(url, path, { ...init, headers })
    const { ok, status, statusText } = response
    if (question && ok) answeredAt.set(question, started)
    if (!isRepeated || !ok)
      log(ok ? 'info' : 'warn', 'api_response_received', {
        ...request,
        ok,
        status,
        statusText,
        durationMs: durationMs(),
      })
    return response
  } catch (error) {
    log('error', 'api_request_failed', { ...request, durationMs: durationMs(), message: messageOf(error) })
    throw notReached(error)
  }
}

/** After sleep or a change of the network an answer may never come. */
const MAX_RESPONSE_MS = 60_000

/** A browser whose connection closes without an answer sends the call again, and one press would make two records.
 * So whatever changes something goes through the main process, which sends it once. */
async function send(url: string, path: string, init: RequestInit & { headers: Headers }): Promise<Response> {
  const { method = 'GET', headers, body } = init
  // A kept answer would be an old list, or the last user's; a redirect that a proxy once gave would hold for good.
  const ask = () => fetch(url, { ...init, cache: 'no-store', signal: AbortSignal.timeout(MAX_RESPONSE_MS) })
  const main = getBridge()?.cloud
  if (!main || method === 'GET' || (body && typeof body !== 'string')) return ask()
  const response = await main.send({
    method,
    path,
    headers: Object.fromEntries(headers),
    body: body ? String(body) : undefined,
  })
  // Some ways are known to the browser alone, such as the proxy of a company.
  if (response.outcome === 'not-sent') return ask()
  if (response.outcome === 'lost') throw new TypeError(response.error)
  return new Response(response.body || null, response)
}

/** Who has too much to do at this moment mostly has time at the next. */
const BUSY_MS = 1500

/** What the service answers to a call that it has taken; nothing where it has nothing to say. Fails with
 * `ApiRequestError` when it refuses the call, and with `CloudUnreachableError` when anybody else has answered, or
 * nobody. */
export async function apiJson<Answer>(path: string, init: RequestInit = {}): Promise<Answer | undefined> {
  const headers = new Headers(init.headers)
  if (!headers.has('accept')) headers.set('accept', 'application/json')
  if (init.body && !headers.has('content-type')) headers.set('content-type', 'application/json')
  let response = await apiFetch(path, { ...init, headers })
  const isRead = (init.method ?? 'GET') === 'GET'
  if (isRead && [429, 503].includes(response.status)) {
    await sleep(BUSY_MS)
    response = await apiFetch(path, { ...init, headers })
  }
  const { ok, status, statusText } = response
  // Empty when it was cut off.
  const text = await response.text().catch(() => '')
  const answer = parsed(text)
  if (!ok) {
    const error = (answer as { error?: { message?: unknown } } | null | undefined)?.error
    // A gateway that knows no way answers in JSON, too. Whether a session has ended is asked once more before it counts.
    const isOwn = status === 401 ? !text.trimStart().startsWith('<') : typeof error === 'object' && error
    const sentence = typeof error?.message === 'string' && error.message
    const message = sentence || `Quillmere API request failed: ${status} ${statusText}`
    log('warn', 'api_json_error', { path, status, statusText, message })
    const isOutage = status >= 500 || isBadTime(status)
    if (!isOwn || isOutage) {
      // A firewall that minds what a message says would refuse it again after each "return" of the cloud.
      if (isRead || isOutage) awaitReturn(Date.now())
      throw new CloudUnreachableError(message, response)
    }
    const refusal = new ApiRequestError(message, response, path)
    if (isAuthApiError(refusal) && headers.has('authorization')) countRefusal((count) => count + 1)
    throw refusal
  }
  if (answer === undefined && status !== 204) throw notReached(response)
  if (Date.now() >= returnsFrom) {
    returnsFrom = Number.POSITIVE_INFINITY
    returnedAt = Date.now()
    countReturn((count) => count + 1)
  }
  return answer as Answer | undefined
}

/** The pages of hotels, gateways and firewalls are no JSON; nor is the end of a body that was cut off. */
function parsed(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

/** Nothing where the length is only known once the body has been sent. */
function requestBodyLength(body: RequestInit['body']): number | undefined {
  if (!body) return 0
  if (typeof body === 'string') return body.length
  if (body instanceof URLSearchParams) return body.toString().length
  if (body instanceof Blob) return body.size
  if (body instanceof ArrayBuffer || ArrayBuffer.isView(body)) return body.byteLength
  return undefined
}

const log = (level: LogLevel, event: string, details: LogDetails) =>
  logRendererEvent(level, 'api.client', event, details)
