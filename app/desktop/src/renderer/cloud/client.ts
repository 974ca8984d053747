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
/** Used only if the page is opened without the desktop application. */
const browserFallbackConfig: ApiRuntimeConfig = {
  environment: 'stage',
  baseUrl: API_BASE_URLS.stage,
  source: 'default',
  knownBaseUrls: API_BASE_URLS,
}

let config: Promise<ApiRuntimeConfig> | undefined
let requests = 0

/** `undefined` until the configuration has been read. */
const [apiEnvironment, setApiEnvironment] = createSignal<ApiEnvironment>()

export { apiEnvironment }

/** Returns the API configuration, cached until the page closes. An error is not cached: the next call reads the
 * configuration again. Until then nothing is sent, so no password reaches the wrong host. */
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

/** Thrown if the service itself rejects a call. `message` is the service's own message, if it sent one. Not thrown for
 * responses of a proxy or gateway, which say nothing about sessions and records. */
export class ApiRequestError extends Error {
  override name = 'ApiRequestError'
  readonly status: number
  readonly statusText: string
  /** Path as the caller passed it, without the base URL. */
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

/** True if a proxy or firewall has rejected the call: because of its content or size, or because it blocks the
 * cloud. */
export const isRejectedByProxy = (error: unknown): boolean =>
  error instanceof CloudUnreachableError &&
  error.cause instanceof Response &&
  error.cause.status < 500 &&
  !isBadTime(error.cause.status)

const isBadTime = (status: number): boolean => [408, 429].includes(status)

/** True if the record was deleted on another machine, or the user has no access to it any more. */
export const isNotFoundError = (error: unknown): boolean =>
  error instanceof ApiRequestError && error.status === 404

const unreachable = {
  'en-US': 'Quillmere cannot be reached. Check your network connection.',
  'zh-CN': '无法连接 Quillmere，请检查网络连接。',
}

const outages = new Set<string>()
/** True if an error message is outdated once the cloud is reachable again. */
export const isUnreachableNotice = (notice: string): boolean => outages.has(notice)

/** Thrown if a call did not reach the cloud, if the cloud was overloaded, or if a proxy responded instead. The
 * requested change may or may not have been made. */
export class CloudUnreachableError extends Error {
  override name = 'CloudUnreachableError'
  constructor(message: string, cause: unknown) {
    super(message, { cause })
    outages.add(message)
  }
}

/** Minimum time between two detected returns of the cloud. If one kind of call never gets through, the next success of
 * another kind must not count as a return. Otherwise everything that is refreshed after a return would be requested
 * again and again. */
const RETURN_COOLDOWN_MS = 30_000
/** Time from which a successful response counts as the cloud's return. */
let returnsFrom = Number.POSITIVE_INFINITY
let returnedAt = Number.NEGATIVE_INFINITY

const awaitReturn = (since: number): void => {
  returnsFrom = Math.min(returnsFrom, since + RETURN_COOLDOWN_MS)
}

/** Returns the error for a call that did not reach the cloud. Its message replaces the browser's own, which means
 * nothing to users. */
function notReached(cause: unknown): CloudUnreachableError {
  // The cooldown starts at the last return, so the first success after an outage usually counts as a return at once.
  awaitReturn(returnedAt)
  return new CloudUnreachableError(unreachable[currentLanguage()], cause)
}

const [cloudReturns, countReturn] = createSignal(0)
const [refusedSessions, countRefusal] = createSignal(0)

export {
  /** Incremented when the cloud responds again after an outage. */
  cloudReturns,
  /** Incremented when the cloud rejects a call because of its session. */
  refusedSessions,
}

export const joinApiUrl = (baseUrl: string, path: string): string =>
  `${baseUrl.replace(/\/+$/, '')}${path.startsWith('/') ? '' : '/'}${path}`

/** Successful reads are not logged if the same request succeeded within this time, because timers repeat them every few
 * seconds or minutes. */
const ASKED_AGAIN_MS = 120_000
/** Start time of the last successful read, by method and path. */
const answeredAt = new Map<string, number>()

const isQuestion = (method: string, path: string) => method === 'GET' || path === '/remote-commands/sync'

/** Sends a request to the cloud and returns the response, whatever its status. */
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

/** Request timeout. After sleep or a change of network, a response may never arrive. */
const MAX_RESPONSE_MS = 60_000

/** Sends a request: reads from the browser, changes through the main process. If a connection closes without a
 * response, the browser sends the call again, so one click could create two records. The main process sends it only
 * once. */
async function send(url: string, path: string, init: RequestInit & { headers: Headers }): Promise<Response> {
  const { method = 'GET', headers, body } = init
  // Bypass the browser's cache. A cached response could be an old list or belong to the previous user, and a cached
  // redirect of a proxy would stay in effect forever.
  const ask = () => fetch(url, { ...init, cache: 'no-store', signal: AbortSignal.timeout(MAX_RESPONSE_MS) })
  const main = getBridge()?.cloud
  if (!main || method === 'GET' || (body && typeof body !== 'string')) return ask()
  const response = await main.send({
    method,
    path,
    headers: Object.fromEntries(headers),
    body: body ? String(body) : undefined,
  })
  // Some connections work only in the browser, such as those through a company's proxy.
  if (response.outcome === 'not-sent') return ask()
  if (response.outcome === 'lost') throw new TypeError(response.error)
  return new Response(response.body || null, response)
}

/** Delay before a read is retried if the service is overloaded. Mostly the retry succeeds. */
const BUSY_MS = 1500

/** Calls the service and returns its JSON response, or `undefined` if the response has no content. Throws
 * `ApiRequestError` if the service rejects the call, and `CloudUnreachableError` if the service did not respond or a
 * proxy responded instead. */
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
  // Empty if the response was cut off.
  const text = await response.text().catch(() => '')
  const answer = parsed(text)
  if (!ok) {
    const error = (answer as { error?: { message?: unknown } } | null | undefined)?.error
    // Gateways also send JSON errors, so only a body with an `error` object counts as the service's own response. A 401
    // does not need one, because the session is checked again before it ends.
    const isOwn = status === 401 ? !text.trimStart().startsWith('<') : typeof error === 'object' && error
    const sentence = typeof error?.message === 'string' && error.message
    const message = sentence || `Quillmere API request failed: ${status} ${statusText}`
    log('warn', 'api_json_error', { path, status, statusText, message })
    const isOutage = status >= 500 || isBadTime(status)
    if (!isOwn || isOutage) {
      // A rejected change does not count as an outage: a firewall that rejects its content would reject it again after
      // each "return" of the cloud.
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

/** Returns `undefined` if the text is not JSON: the login page of a hotel, the error page of a gateway or firewall, or
 * a body that was cut off. */
function parsed(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

/** Returns `undefined` if the length is known only once the body has been sent. */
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
