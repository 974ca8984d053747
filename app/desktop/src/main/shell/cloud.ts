import type { CloudCall, CloudResponse } from '@quillmere/domain/shell-records'
import { askCloud } from '../network/ask-cloud.ts'
import { NotConnectedError } from '../network/send.ts'
import { getApiRuntimeConfig, joinApiUrl } from './api-config.ts'
import { logMainEvent } from './log.ts'

/** Timeouts for connecting. In some networks only the browser can connect, for example through a company proxy that
 * only the browser knows. If this process cannot connect, the page sends the request through the browser. So if an
 * attempt fails after a second or more, the next attempts get only one second. */
const firstConnectMs = 5000
const nextConnectMs = 1000
let connectMs = firstConnectMs
/** Maximum time without receiving any data. After the lid is closed or the network changes, a connection can be dead
 * without an error. */
const defaultIdleTimeoutMs = 45_000
/** The last connection error, kept so that the same error is logged only once. The page does not get this error, only
 * the outcome "not-sent". */
let obstacle = ''

/** Sends a request to the cloud once, without retries. */
export async function sendToCloud(
  { path, ...call }: CloudCall,
  idleTimeoutMs = defaultIdleTimeoutMs,
): Promise<CloudResponse> {
  const started = performance.now()
  try {
    const url = joinApiUrl(getApiRuntimeConfig().baseUrl, path)
    const response = await askCloud(url, { body: '', ...call, connectMs, idleTimeoutMs })
    connectMs = firstConnectMs
    obstacle = ''
    // A redirected request has had no effect yet. With "not-sent" the page sends the request again through the browser,
    // which follows the redirect.
    const isRedirect = response.status >= 300 && response.status < 400
    return isRedirect ? { outcome: 'not-sent' } : { outcome: 'answered', ...response }
  } catch (error) {
    if (!(error instanceof NotConnectedError)) return { outcome: 'lost', error: (error as Error).message }
    if (error.message !== obstacle) logMainEvent('warn', 'cloud', 'not_connected', { error })
    obstacle = error.message
    if (performance.now() - started >= nextConnectMs) connectMs = nextConnectMs
    return { outcome: 'not-sent' }
  }
}
