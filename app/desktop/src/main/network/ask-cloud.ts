import { buffer } from 'node:stream/consumers'
import { gunzipSync } from 'node:zlib'
import { type Call, send } from './send.ts'

/** Sends a call to the cloud once, and reads the whole answer. */
export async function askCloud(url: string, call: Call) {
  const headers = { ...call.headers, 'accept-encoding': 'gzip' }
  const answer = await send(url, { ...call, headers, alone: true })
  const bytes = await buffer(answer)
  const isPacked = bytes.length > 0 && answer.headers['content-encoding'] === 'gzip'
  return {
    status: answer.statusCode ?? 0,
    statusText: answer.statusMessage ?? '',
    body: new TextDecoder().decode(isPacked ? gunzipSync(bytes) : bytes),
  }
}
