import http from 'node:http'
import https from 'node:https'
import { text } from 'node:stream/consumers'
import type { CloudAnswer, CloudCall } from '@quillmere/domain/shell-records'
import { getApiRuntimeConfig, joinApiUrl } from './api-config.ts'

const connectMs = 5000
const keepAliveMs = 10_000
/** How long nothing may pass in either direction: the lid was closed, or the network has changed. */
const silentMs = 45_000

/** Sends a call to the cloud once, over a connection of its own: one that was used before may be closing just now,
 * and nobody could tell whether the call has arrived. */
export function sendToCloud(
  { method, path, headers, body = '' }: CloudCall,
  longestSilenceMs = silentMs,
): Promise<CloudAnswer> {
  const url = joinApiUrl(getApiRuntimeConfig().baseUrl, path)
  const isSecure = url.startsWith('https:')
  return new Promise((resolve) => {
    let connected = false
    const fail = ({ message }: Error) =>
      resolve(connected ? { outcome: 'lost', error: message } : { outcome: 'not-sent' })

    const options = {
      method,
      agent: false,
      headers: { ...headers, 'content-length': Buffer.byteLength(body) },
    }
    const request = (isSecure ? https : http).request(url, options, (response) => {
      const { statusCode = 0, statusMessage = '' } = response
      // A redirect has done nothing yet; the browser follows it.
      if (statusCode >= 300 && statusCode < 400) {
        request.destroy()
        resolve({ outcome: 'not-sent' })
        return
      }
      text(response).then(
        (answer) =>
          resolve({ outcome: 'answered', status: statusCode, statusText: statusMessage, body: answer }),
        fail,
      )
    })
    const tooLate = setTimeout(() => request.destroy(new Error('The connection takes too long.')), connectMs)
    request.once('socket', (socket) =>
      socket.once(isSecure ? 'secureConnect' : 'connect', () => {
        connected = true
        clearTimeout(tooLate)
        socket.setKeepAlive(true, keepAliveMs)
      }),
    )
    request.setTimeout(longestSilenceMs, () =>
      request.destroy(new Error('The connection has fallen silent.')),
    )
    request.once('error', fail).once('close', () => clearTimeout(tooLate))
    request.end(body)
  })
}
