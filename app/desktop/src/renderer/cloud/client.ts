import { buildSettings } from '@quillmere/domain/build-settings'
import type { ApiEnvironment, ApiRuntimeConfig } from '@quillmere/domain/shell-records'
import { createSignal } from 'solid-js'
import { getBridge } from '../lib/bridge.ts'
import { type LogDetails, type LogLevel, logRendererEvent, messageOf } from '../lib/log.ts'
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

/** An unsuccessful answer. `message` is the service's own sentence where it sent one. */
export class ApiRequestError extends Error {
  override name = 'ApiRequestError'
  readonly status: number
  readonly statusText: string
  /** As the caller gave it, without the base address. */
  readonly path: string

  constructor(message: string, answer: { status: number; statusText: string }, path: string) {
    super(message)
    this.status = answer.status
    this.statusText = answer.statusText
    this.path = path
  }
}

export const isAuthApiError = (error: unknown): boolean =>
  error instanceof ApiRequestError && (error.status === 401 || error.status === 403)

/** The record was ended on another machine, or is not this user's any more. */
export const saysGone = (error: unknown): boolean => error instanceof ApiRequestError && error.status === 404

const unreachable = {
  'en-US': 'Quillmere cannot be reached. Check your network connection.',
  'zh-CN': '无法连接 Quillmere，请检查网络连接。',
}

/** Whether a notice is over once the cloud answers again. */
export const saysUnreachable = (notice: string): boolean => Object.values(unreachable).includes(notice)

/** A call that did not reach the cloud, or was answered by somebody in its place. */
export class CloudUnreachableError extends Error {
  override name = 'CloudUnreachableError'

  constructor(cause: unknown) {
    // The browser's own words for a missing network mean nothing to a user.
    super(unreachable[currentLanguage()], { cause })
  }
}

let isOutOfReach = false
function notReached(cause: unknown): CloudUnreachableError {
  isOutOfReach = true
  return new CloudUnreachableError(cause)
}

const [cloudReturns, countReturn] = createSignal(0)
const [refusedSessions, countRefusal] = createSignal(0)

export {
  /** Changes when the cloud answers after a call that did not reach it. */
  cloudReturns,
  /** Changes with every call whose session the cloud did not know. */
  refusedSessions,
}

export const joinApiUrl = (baseUrl: string, path: string): string =>
  `${baseUrl.replace(/\/+$/, '')}${path.startsWith('/') ? '' : '/'}${path}`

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

  log('info', 'api_request_started', {
    ...request,
    hasBody: Boolean(init.body),
    bodyLength: requestBodyLength(init.body),
    hasAuthorizationHeader: headers.has('authorization'),
  })
  const started = performance.now()
  const durationMs = () => Math.round(performance.now() - started)
  try {
    const response = await send(url, path, { ...init, headers })
    const { ok, status, statusText } = response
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
    throw error instanceof TypeError ? notReached(error) : error
  }
}

/** Some ways to the cloud are known to the browser alone, such as the proxy of a company. Where it takes long to find
 * out, others are not tried again. A quick refusal may be gone the next time, as when the service starts anew. */
let knowsBrowserAlone = false
const LONG_WAY_MS = 1000

/** A browser whose connection closes without an answer sends the call again, and one press would make two records.
 * So whatever changes something goes through the main process, which sends it once. */
async function send(url: string, path: string, init: RequestInit & { headers: Headers }): Promise<Response> {
  const { method = 'GET', headers, body } = init
  const main = getBridge()?.cloud
  if (!main || knowsBrowserAlone || method === 'GET' || (body && typeof body !== 'string'))
    return fetch(url, init)
  const asked = performance.now()
  const answer = await main.send({
    method,
    path,
    headers: Object.fromEntries(headers),
    body: body ? String(body) : undefined,
  })
  if (answer.outcome === 'not-sent') {
    const tookLong = performance.now() - asked > LONG_WAY_MS
    const response = await fetch(url, init)
    knowsBrowserAlone = tookLong
    return response
  }
  if (answer.outcome === 'lost') throw new TypeError(answer.error)
  return new Response(answer.body || null, answer)
}

/** The body of a successful answer, or nothing where it has none; fails with `ApiRequestError` otherwise. */
export async function apiJson<Answer>(path: string, init: RequestInit = {}): Promise<Answer | undefined> {
  const headers = new Headers(init.headers)
  if (!headers.has('accept')) headers.set('accept', 'application/json')
  if (init.body && !headers.has('content-type')) headers.set('content-type', 'application/json')
  const response = await apiFetch(path, { ...init, headers })
  const body = await response.text().catch((error) => {
    throw notReached(error)
  })
  if (!response.ok) {
    const { status, statusText } = response
    const message = refusal(body) || `Quillmere API request failed: ${status} ${statusText}`
    log('warn', 'api_json_error', { path, status, statusText, message })
    if (status === 401 && headers.has('authorization')) countRefusal((count) => count + 1)
    throw new ApiRequestError(message, response, path)
  }
  const answer = parseAnswer<Answer>(body)
  if (isOutOfReach) countReturn((count) => count + 1)
  isOutOfReach = false
  return answer
}

function parseAnswer<Answer>(body: string): Answer | undefined {
  try {
    return body.trim() ? JSON.parse(body) : undefined
  } catch (error) {
    // Such as the page on which a hotel asks its guests to sign in.
    throw notReached(error)
  }
}

function refusal(body: string): string | undefined {
  try {
    const message = JSON.parse(body)?.error?.message
    return typeof message === 'string' ? message : undefined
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
