/** Proxy between the agent and the services of models: Quillmere's own gateway and custom providers. It listens only
 * on this machine, and each service has a random path, without which requests fail.
 *
 * The agent supports only the Responses API, so requests for chat services are translated. The agent stores
 * everything that it receives, including errors, so API keys are removed from responses. The agent outlives the
 * session token that it was started with, so requests to the gateway get the current token. */
import { randomUUID } from 'node:crypto'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import { buffer } from 'node:stream/consumers'
import { setTimeout as sleep } from 'node:timers/promises'
import type { TruncationReason } from '@quillmere/domain/agent-turn'
import type { WireApi } from '@quillmere/domain/custom-models'
import { isCertificateError } from '../../network/certificates.ts'
import { type Call, isOnThisMachine, NotConnectedError, send } from '../../network/send.ts'
import { redactSecret, showInstead } from '../../shell/redaction.ts'
import { currentToken } from '../../shell/session.ts'
import { askInChat, estimateTokens } from './chat.ts'
import { eventText } from './event-stream.ts'
import { quirksOf, rememberQuirks } from './model-quirks.ts'
import { followAnswer } from './responses.ts'
import {
  isSuccess,
  lengthRefused,
  ModelServiceError,
  OutageError,
  type RetryState,
  readModelServiceError,
  reportFailure,
} from './service-errors.ts'

interface Service {
  baseUrl: string
  wireApi: WireApi
  /** True for Quillmere's own gateway, whose key is the session token. */
  isGateway?: boolean
}

let listening: Promise<number> | undefined
const services = new Map<string, Service>()

/** Returns the URL at which the agent reaches a service. The URL is valid as long as the application runs. */
export async function agentUrlOf(service: Service): Promise<string> {
  const { baseUrl, wireApi, isGateway } = service
  if (!URL.canParse(baseUrl)) throw new Error(`The provider's base URL is not valid: ${baseUrl}`)
  listening ??= listen().catch((error) => {
    listening = undefined
    throw error
  })
  const port = await listening
  const known = [...services].find(
    ([, other]) => other.baseUrl === baseUrl && other.wireApi === wireApi && other.isGateway === isGateway,
  )
  const path = known?.[0] ?? `/${randomUUID()}/v1`
  services.set(path, service)
  const url = `http://127.0.0.1:${port}${path}`
  showInstead(`${url}/responses`, addressOf(service))
  return url
}

const addressOf = ({ baseUrl, wireApi }: Service) =>
  `${baseUrl}/${wireApi === 'chat' ? 'chat/completions' : 'responses'}`

function listen(): Promise<number> {
  const server = http.createServer((request, response) => {
    const service = services.get(request.url?.replace(/\/responses$/, '') ?? '')
    if (!service || request.method !== 'POST') response.writeHead(404).end()
    // Close the connection after an error. The agent then retries, as it does after an interrupted answer.
    else passOn(service, request, response).catch(() => response.destroy())
  })
  // Never close idle connections. The agent keeps its connection while its tools run, and its next request would
  // fail.
  server.keepAliveTimeout = 0
  server.unref()
  return new Promise((resolve, reject) => {
    server.once('error', reject)
    server.listen(0, '127.0.0.1', () => resolve((server.address() as AddressInfo).port))
  })
}

const maxHops = 5

/** Sends a request and follows redirects. Many hosts redirect unencrypted requests and old paths to the right
 * address. A redirect to another host, or from https to http, isn't followed, because it would expose the key. */
async function postTo(url: string, call: Call, way = 1): Promise<http.IncomingMessage> {
  const response = await send(url, call)
  const { statusCode = 0, headers } = response
  const { location = '' } = headers
  if (statusCode < 300 || statusCode >= 400 || way === maxHops || !URL.canParse(location, url))
    return response
  const [from, to] = [new URL(url), new URL(location, url)]
  if (to.hostname !== from.hostname || (to.protocol !== 'https:' && to.protocol !== from.protocol))
    return response
  response.resume()
  return postTo(to.href, call, way + 1)
}

/** Maximum time for connecting to a service. Without a network, some systems try for minutes. */
const connectMs = 20_000

async function passOn(
  service: Service,
  request: http.IncomingMessage,
  response: http.ServerResponse,
): Promise<void> {
  const { baseUrl, wireApi, isGateway } = service
  const sent = await buffer(request)
  const { authorization = '', 'thread-id': thread } = request.headers
  // When a turn is stopped, the agent closes its request. Abort the service's work too, because the user pays for it.
  const stop = new AbortController()
  const { signal } = stop
  response.once('close', () => stop.abort())
  const post = async (body: string | Uint8Array, headers: Record<string, string>) => {
    const upstream = await postTo(addressOf(service), { method: 'POST', headers, body, signal, connectMs })
    answered.add(baseUrl)
    return upstream
  }
  truncations.delete(String(thread))
  const onTruncated = (reason: TruncationReason) => void truncations.set(String(thread), reason)
  const ask = async () => {
    if (wireApi === 'chat') {
      const headers = { 'content-type': 'application/json', authorization }
      const postChat = (body: object) => post(JSON.stringify(body), headers)
      return askInChat(baseUrl, JSON.parse(sent.toString()), postChat, onTruncated)
    }
    const headers = endToEnd(request.headers)
    const upstream = await (isGateway
      ? postWithSession(
          authorization,
          (current) => post(sent, { ...headers, authorization: current }),
          signal,
        )
      : post(sent, headers))
    if (isGateway && isForeignPage(upstream))
      throw new OutageError(`${baseUrl} is answered by another web page.`)
    if (isSuccess(upstream)) return followAnswer(upstream, onTruncated)
    throw await readModelServiceError(upstream)
  }

  try {
    const events = await ask()
    response.writeHead(200, eventStream)
    sendKeepAlives(response)
    for await (const whole of events) response.write(whole)
    retryStates.delete(String(thread))
    if (!isGateway) learnContextWindow(baseUrl, sent)
  } catch (error) {
    if (signal.aborted) return
    if (error instanceof ModelServiceError && !isGateway) learnContextWindow(baseUrl, sent, error)
    const isTold = error instanceof ModelServiceError || error instanceof OutageError
    const reason = isTold ? error : connectionError(error, service, response.headersSent)
    // Add the URL to the message. Usually it is slightly wrong, and the user can't see the complete URL anywhere
    // else.
    if (error instanceof ModelServiceError && error.status === 404)
      error.message += ` (${addressOf(service)})`
    // Word the status as Codex does. The end of the turn reads it from the message, such as 402 for an empty balance.
    if (error instanceof ModelServiceError && isGateway && error.status >= 400 && error.status < 500)
      error.message = `unexpected status ${error.status} ${http.STATUS_CODES[error.status]}: ${error.message}`
    if (!response.headersSent) response.writeHead(200, eventStream)
    response.write(redactSecret(eventText(reportFailure(reason, retryStateOf(String(thread))))))
  }
  response.end()
}

const maxSessionTries = 6

/** Sends a request with the token of the current session. A password change ends the old session shortly before the
 * new one is stored, so a request with a rejected token is retried for a few seconds. */
async function postWithSession(
  authorization: string,
  post: (authorization: string) => Promise<http.IncomingMessage>,
  signal: AbortSignal,
): Promise<http.IncomingMessage> {
  for (let tries = 1; ; tries++) {
    const response = await post(authorization.replace(/\S+$/, currentToken))
    if (response.statusCode !== 401 || tries === maxSessionTries) return response
    response.resume()
    await sleep(1000, undefined, { signal })
  }
}

/** True if the response is a web page from somewhere else: the sign-in page of a hotel, or the page of a proxy whose
 * gateway is down. A 4xx response doesn't count, because a firewall that rejects a request would reject it again. */
function isForeignPage({ statusCode = 0, headers }: http.IncomingMessage): boolean {
  const isRedirect = statusCode >= 300 && statusCode < 400
  const isRefusal = statusCode >= 400 && statusCode < 500
  return isRedirect || (!isRefusal && !!headers['content-type']?.includes('html'))
}

/** Base URLs that have responded since the application was started. */
const answered = new Set<string>()

/** True if a service that can't be reached will probably be available later. A custom provider that has never
 * responded may have a wrong address. A provider on this machine isn't running. */
const isWorthWaiting = ({ baseUrl, isGateway }: Service): boolean =>
  isGateway || (answered.has(baseUrl) && !isOnThisMachine(baseUrl))

/** Reasons why the newest answer is incomplete, by the agent's thread. The agent isn't told, because it would request
 * the answer again. */
const truncations = new Map<string, TruncationReason>()

/** Returns the reason if the thread's newest answer is incomplete, and deletes it. */
export function takeTruncation(thread: string): TruncationReason | undefined {
  const reason = truncations.get(thread)
  truncations.delete(thread)
  return reason
}

/** Retry states by the agent's thread, in which the agent retries after an error. */
const retryStates = new Map<string, RetryState>()

function retryStateOf(thread: string): RetryState {
  const known = retryStates.get(thread)
  // Failures from long ago belong to another turn.
  const retryState =
    known && known.until > Date.now() ? known : { failures: 0, pauses: 0, waited: 0, until: 0 }
  retryStates.set(thread, retryState)
  return retryState
}

/** Updates the known context window of a model. It is learned when the model rejects a conversation as too long, and
 * discarded when the model accepts a longer one. */
function learnContextWindow(baseUrl: string, sent: Buffer, serviceError?: ModelServiceError): void {
  const refused = serviceError && lengthRefused(serviceError)
  if (serviceError && !refused) return
  const request = JSON.parse(sent.toString())
  const { contextWindow: known = Number.POSITIVE_INFINITY } = quirksOf(baseUrl, request.model)
  const length = Math.floor(estimateTokens(request) * 0.8)
  if (refused) rememberQuirks(baseUrl, request.model, { contextWindow: Math.min(known, length), ...refused })
  else if (length > known) rememberQuirks(baseUrl, request.model, { contextWindow: undefined })
}

function connectionError(error: unknown, service: Service, hasBegun: boolean): Error {
  if (hasBegun) return new Error('The answer of the model was cut off')
  const { cause, message, proxy } = error as Error & { cause?: { code?: string }; proxy?: string }
  const reason = isCertificateError(error)
    ? 'this machine does not trust its certificate'
    : (cause?.code ?? message)
  const way = proxy ? ` through the proxy ${proxy}` : ''
  const words = `The model service at ${service.baseUrl} cannot be reached${way}: ${reason}`
  return error instanceof NotConnectedError && isWorthWaiting(service)
    ? new OutageError(words)
    : new Error(words)
}

const eventStream = { 'content-type': 'text/event-stream' }

/** Sends an event every second. After a stop, the agent closes its request only when it receives something, and after
 * some minutes without an event it gives up. While the model reasons or writes a large file, there may be no other
 * events. */
function sendKeepAlives(response: http.ServerResponse): void {
  const beat = eventText({ type: 'response.created', response: {} })
  const timer = setInterval(() => response.write(beat), 1000)
  response.once('close', () => clearInterval(timer))
}

/** Returns the headers to pass on. Leaves out those that apply only to one connection, and "accept-encoding", because
 * the response is read here and must not be compressed. */
const endToEnd = (headers: http.IncomingHttpHeaders): Record<string, string> =>
  Object.fromEntries(
    Object.entries(headers).flatMap(([name, value]) =>
      /^(?:host|connection|keep-alive|transfer-encoding|content-length|accept-encoding|expect)$/.test(name)
        ? []
        : [[name, String(value)]],
    ),
  )
