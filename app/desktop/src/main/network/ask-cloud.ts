import { buffer } from 'node:stream/consumers'
import { gunzipSync } from 'node:zlib'
import { type Call, send } from './send.ts'

/** Sends a request to the cloud and reads the whole response. Never retries. */
export async function askCloud(url: string, call: Call) {
  const headers = { ...call.headers, 'accept-encoding': 'gzip' }
  const response = await send(url, { ...call, headers, newConnection: true })
  const bytes = await buffer(response)
  const isPacked = bytes.length > 0 && response.headers['content-encoding'] === 'gzip'
  return {
    status: response.statusCode ?? 0,
    statusText: response.statusMessage ?? '',
    body: new TextDecoder().decode(isPacked ? gunzipSync(bytes) : bytes),
  }
}
