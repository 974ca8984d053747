/** Lets the agent, which speaks only the Responses interface, work with services that speak only chat completions.
 * Listens on this machine alone; whoever does not know the random path of a service gets nowhere. */
import { randomUUID } from 'node:crypto'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { cutText } from '@quillmere/domain/text'
import { answerTranslator, type ChatChunk, failure, failureOf, type ResponsesEvent } from './answer.ts'
import { requestToChat } from './request.ts'

let listening: Promise<number> | undefined
const pathOf = new Map<string, string>()

/** The address at which a chat service speaks the Responses interface, for as long as the application runs. */
export async function responsesUrlOf(chatBaseUrl: string): Promise<string> {
  if (!URL.canParse(chatBaseUrl)) throw new Error(`The provider's base URL is not valid: ${chatBaseUrl}`)
  listening ??= listen().catch((error) => {
    listening = undefined
    throw error
  })
  const port = await listening
  const path = pathOf.get(chatBaseUrl) ?? `/${randomUUID()}/v1`
  pathOf.set(chatBaseUrl, path)
  return `http://127.0.0.1:${port}${path}`
}

function listen(): Promise<number> {
  const server = http.createServer((request, response) => {
    const service = [...pathOf].find(([, path]) => request.url === `${path}/responses`)
    if (!service || request.method !== 'POST') response.writeHead(404).end()
    else translate(service[0], request, response).catch(() => response.destroy())
  })
  // The agent keeps its connection while its tools run; closed in between, it would fail the next request.
  server.keepAliveTimeout = 0
  server.unref()
  return new Promise((resolve, reject) => {
    server.once('error', reject)
    server.listen(0, '127.0.0.1', () => resolve((server.address() as AddressInfo).port))
  })
}

async function translate(
  baseUrl: string,
  request: http.IncomingMessage,
  response: http.ServerResponse,
): Promise<void> {
  const { body, tools } = requestToChat(JSON.parse(await text(request)))
  const authorization = request.headers.authorization ?? ''
  // A turn that is stopped closes its request, and the service must not go on at the user's cost.
  const stop = new AbortController()
  response.once('close', () => stop.abort())
  let answer: Response
  try {
    answer = await fetch(`${baseUrl}/chat/completions`, {
      method: 'POST',
      headers: { 'content-type': 'application/json', authorization },
      body: JSON.stringify(body),
      signal: stop.signal,
    })
  } catch (error) {
    if (stop.signal.aborted) return
    const failed = failure(`The model service cannot be reached: ${reasonOf(error)}`)
    response.writeHead(200, eventStream).end(lineOf(failed))
    return
  }
  const clean = (text: string) => withoutKey(text, authorization)
  // The agent knows which refusals are worth another try.
  if (!answer.ok) {
    response.writeHead(answer.status, { 'content-type': answer.headers.get('content-type') ?? 'text/plain' })
    response.end(clean(await answer.text()))
    return
  }
  response.writeHead(200, eventStream)
  await translateAnswer(answer, answerTranslator(tools, randomUUID()), response, clean)
}

const eventStream = { 'content-type': 'text/event-stream' }
const lineOf = (event: ResponsesEvent) => `data: ${JSON.stringify(event)}\n\n`

/** The agent gives up on an answer that is silent for some minutes, and writing a large file may take longer. */
const signOfLifeMs = 10_000

async function translateAnswer(
  answer: Response,
  translator: ReturnType<typeof answerTranslator>,
  response: http.ServerResponse,
  clean: (text: string) => string,
): Promise<void> {
  let lastSentAt = Date.now()
  const send = (events: ResponsesEvent[]) => {
    for (const event of events) response.write(lineOf(event))
    if (events.length > 0) lastSentAt = Date.now()
  }
  const isWhole = answer.headers.get('content-type')?.includes('json') ?? false
  let isComplete = isWhole
  for await (const data of isWhole ? [await answer.text()] : dataOf(answer)) {
    if (data === '[DONE]') isComplete = true
    else if (data) {
      const chunk = parseChunk(data)
      const failed =
        !chunk || (isWhole && !chunk.error && !chunk.choices?.length)
          ? failure(`The model service gave no answer but: ${cutText(data, 500)}`)
          : failureOf(chunk)
      if (failed) return void response.end(clean(lineOf(failed)))
      send(translator.chunk(chunk!))
    }
    if (Date.now() - lastSentAt > signOfLifeMs) send([{ type: 'response.in_progress' }])
  }
  // Cut off like the answer itself, the agent asks again.
  if (!isComplete && !translator.isFinished) return void response.destroy()
  send(translator.end())
  response.end()
}

/** What the lines of an event stream say. Nothing for those that only keep the connection alive; a line that belongs
 * to no such stream as it is. */
async function* dataOf(answer: Response): AsyncGenerator<string> {
  for await (const line of linesOf(answer)) {
    if (line.startsWith('data:')) yield line.slice(5).trim()
    else yield /^(?::|event:|id:|retry:)/.test(line) ? '' : line.trim()
  }
}

async function* linesOf({ body }: Response): AsyncGenerator<string> {
  if (!body) return
  const decoder = new TextDecoder()
  let rest = ''
  for await (const bytes of body) {
    const lines = (rest + decoder.decode(bytes, { stream: true })).split('\n')
    rest = lines.pop()!
    yield* lines
  }
  if (rest) yield rest
}

function parseChunk(data: string): ChatChunk | undefined {
  try {
    const value = JSON.parse(data)
    return typeof value === 'object' && value !== null ? value : undefined
  } catch {
    return undefined
  }
}

/** A service may repeat the key that it refuses, and the agent keeps what it is told. */
function withoutKey(text: string, authorization: string): string {
  const key = authorization.replace(/^Bearer\s+/i, '')
  return key ? text.replaceAll(key, '[redacted]') : text
}

function reasonOf(error: unknown): string {
  const { cause, message } = error as Error & { cause?: { code?: string; message?: string } }
  return cause?.code ?? cause?.message ?? message
}
