/** The one way out to other machines: through the proxy that the user's own programs take, and trusting whom the
 * machine trusts. Also the tool servers go this way. */
import http from 'node:http'
import https from 'node:https'
import type { SecureContext } from 'node:tls'
import { getProxyForUrl } from 'proxy-from-env'
import { isCertificateError, machineTrust } from './certificates.ts'

export interface Call {
  method?: string
  headers?: http.OutgoingHttpHeaders
  body?: string | Uint8Array
  signal?: AbortSignal
  /** Takes a connection of its own. One that was used before may be closing just now, and nobody could tell whether the
   * call has arrived. */
  alone?: boolean
  /** How long the connection may take to come about. */
  connectMs?: number
  /** How long nothing may pass in either direction. Models think for minutes without a byte. */
  idleTimeoutMs?: number
}

/** Nothing was sent. */
export class NotConnectedError extends Error {
  /** Which proxy the connection was to go through. */
  readonly proxy: string | undefined
  constructor(cause: Error, proxy: string) {
    super(cause.message, { cause })
    this.proxy = proxy ? new URL(proxy).host : undefined
  }
}

const keepAliveMs = 10_000
/** Each call through it has a connection of its own, which takes up the other side's last session: half the way. */
const alwaysNew = { http: new http.Agent(), https: new https.Agent() }
let trust: Promise<SecureContext> | undefined

/** Answers as soon as the other side does; what it says is still coming in then. */
export async function send(url: string, call: Call = {}): Promise<http.IncomingMessage> {
  const used = await trust
  try {
    return await sendOnce(url, call, used)
  } catch (error) {
    if (used || !isCertificateError(error)) throw error
    // Most machines trust nobody whom Node does not know, and asking them takes a moment.
    trust ??= machineTrust()
    return sendOnce(url, call, await trust)
  }
}

async function sendOnce(
  url: string,
  call: Call,
  secureContext?: SecureContext,
): Promise<http.IncomingMessage> {
  const { method = 'GET', body, signal, alone, connectMs, idleTimeoutMs } = call
  const isSecure = url.startsWith('https:')
  const proxy = proxyFor(url)
  const agent =
    (await proxyAgent(url, proxy, secureContext)) ??
    (alone ? alwaysNew[isSecure ? 'https' : 'http'] : undefined)
  return new Promise((resolve, reject) => {
    const headers = {
      // Firewalls refuse calls without a name, and let those of the page through.
      'user-agent': process.env.QUILLMERE_USER_AGENT || 'Quillmere',
      ...call.headers,
      ...(body !== undefined && { 'content-length': Buffer.byteLength(body) }),
    }
    const options = { method, headers, signal, agent, secureContext }
    const request = (isSecure ? https : http).request(url, options, resolve)

    let isConnected = false
    let isAnswered = false
    request.once('response', () => {
      isAnswered = true
    })
    const tooLate =
      connectMs && setTimeout(() => request.destroy(new Error('The connection takes too long.')), connectMs)
    request.once('socket', (socket) => {
      const begin = () => {
        isConnected = true
        clearTimeout(tooLate)
        socket.setKeepAlive(true, keepAliveMs)
      }
      const { connecting, secureConnecting } = socket as typeof socket & { secureConnecting?: boolean }
      if (isSecure ? secureConnecting : connecting) socket.once(isSecure ? 'secureConnect' : 'connect', begin)
      else begin()
    })
    // Its answer would pass for that of the other side.
    request.once('proxyConnect', ({ statusCode, statusText }) => {
      if (isSecure && statusCode !== 200)
        request.destroy(new Error(`The proxy refuses the connection: ${statusCode} ${statusText}`))
    })
    if (idleTimeoutMs)
      request.setTimeout(idleTimeoutMs, () => request.destroy(new Error('The connection has fallen silent.')))
    request.once('close', () => clearTimeout(tooLate))
    request.once('error', (error) => {
      if (!isConnected) return reject(new NotConnectedError(error, proxy))
      // The other side has closed a connection that was kept, at the moment in which it was used again.
      if (request.reusedSocket && !alone && !isAnswered && 'code' in error && error.code === 'ECONNRESET')
        return resolve(sendOnce(url, { ...call, alone: true }, secureContext))
      reject(error)
    })
    request.end(body)
  })
}

/** True if the URL names a server on this machine. */
export const isOnThisMachine = (url: string): boolean =>
  /^(?:(?:.*\.)?localhost|127\.[\d.]+|\[::1\])$/.test(new URL(url).hostname)

function proxyFor(url: string): string {
  if (isOnThisMachine(url)) return ''
  const proxy = getProxyForUrl(url)
  // One that is written without "http://" would be spoken to as the other side is.
  return Object.values(process.env).includes(proxy) ? proxy : proxy.replace(/^\w+:/, 'http:')
}

/** Most machines have none, so the programs for them are read only here. */
async function proxyAgent(
  url: string,
  proxy: string,
  secureContext?: SecureContext,
): Promise<http.Agent | undefined> {
  if (!proxy) return undefined
  const { HttpProxyAgent, HttpsProxyAgent, SocksProxyAgent } = await import('./proxies.ts')
  if (proxy.startsWith('socks')) return new SocksProxyAgent(proxy)
  return url.startsWith('https:')
    ? new HttpsProxyAgent(proxy, { secureContext })
    : new HttpProxyAgent(proxy, { secureContext })
}
