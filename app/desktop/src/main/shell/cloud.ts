import type { CloudCall, CloudResponse } from '@quillmere/domain/shell-records'
import { askCloud } from '../network/ask-cloud.ts'
import { NotConnectedError } from '../network/send.ts'
import { getApiRuntimeConfig, joinApiUrl } from './api-config.ts'
import { logMainEvent } from './log.ts'

/** Some ways to the cloud are known to the browser alone, such as the proxy of a company. Where it takes long to find that
 * out, the next calls wait less. */
const firstConnectMs = 5000
const nextConnectMs = 1000
let connectMs = firstConnectMs
/** The lid was closed, or the network has changed. */
const defaultIdleTimeoutMs = 45_000
/** Why the last call did not get through. The page only hears that it has not. */
let obstacle = ''

/** Sends a call to the cloud once. */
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
    // A redirect has done nothing yet; the browser follows it.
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
