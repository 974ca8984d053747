import { text } from 'node:stream/consumers'
import type { CloudAnswer, CloudCall } from '@quillmere/domain/shell-records'
import { NotConnected, send } from '../network/send.ts'
import { getApiRuntimeConfig, joinApiUrl } from './api-config.ts'

const connectMs = 5000
/** The lid was closed, or the network has changed. */
const longestSilenceMs = 45_000

/** Sends a call to the cloud once. */
export async function sendToCloud(
  { path, ...call }: CloudCall,
  silenceMs = longestSilenceMs,
): Promise<CloudAnswer> {
  try {
    const url = joinApiUrl(getApiRuntimeConfig().baseUrl, path)
    const answer = await send(url, { body: '', ...call, alone: true, connectMs, silenceMs })
    const { statusCode: status = 0, statusMessage: statusText = '' } = answer
    // A redirect has done nothing yet; the browser follows it.
    if (status >= 300 && status < 400) {
      answer.destroy()
      return { outcome: 'not-sent' }
    }
    return { outcome: 'answered', status, statusText, body: await text(answer) }
  } catch (error) {
    return error instanceof NotConnected
      ? { outcome: 'not-sent' }
      : { outcome: 'lost', error: (error as Error).message }
  }
}
