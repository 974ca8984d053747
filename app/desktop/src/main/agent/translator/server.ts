/** Stands between the agent and the model services of custom providers. The agent speaks only the Responses interface
 * and keeps what it is told, refusals included. So requests for chat services are translated here, and the key is
 * taken out of what a service says. Listens on this machine alone; whoever does not know the random path of a service
 * gets nowhere. */
import { randomUUID } from 'node:crypto'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import { buffer } from 'node:stream/consumers'
import type { WireApi } from '@quillmere/domain/custom-models'
import { cutText } from '@quillmere/domain/text'
import { showInstead } from '../service/redaction.ts'
import { answerTranslator, type ChatChunk, failure, failureOf, type ResponsesEvent } from './answer.ts'
import { requestToChat } from './request.ts'

interface Service {
  baseUrl: string
  wireApi: WireApi
}

let listening: Promise<number> | undefined
const services = new Map<string, Service>()

/** The address at which the agent reaches a service, for as long as the application runs. */
export async function agentUrlOf(baseUrl: string, wireApi: WireApi): Promise<string> {
  if (!URL.canParse(baseUrl)) throw new Error(`The provider's base URL is not valid: ${baseUrl}`)
  listening ??= listen().catch((error) => {
    listening = undefined
    throw error
  })
  const port = await listening
  const known = [...services].find(
    ([, service]) => service.baseUrl === baseUrl && service.wireApi === wireApi,
  )
  const path = known?.[0] ?? `/${randomUUID()}/v1`
  services.set(path, { baseUrl, wireApi })
  const url = `http://127.0.0.1:${port}${path}`
  showInstead(`${url}/responses`, addressOf({ baseUrl, wireApi }))
  return url
}

const addressOf = ({ baseUrl, wireApi }: Service) =>
  `${baseUrl}/${wireApi === 'chat' ? 'chat/completions' : 'responses'}`

function listen(): Promise<number> {
  const server = http.createServer((request, response) => {
    const service = services.get(request.url?.replace(/\/responses$/, '') ?? '')
    if (!service || request.method !== 'POST') response.writeHead(404).end()
    else passOn(service, request, response).catch(() => response.destroy())
  })
  // The agent keeps its connection while its tools run; closed in between, it would fail the next request.
  server.keepAliveTimeout = 0
  server.unref()
  return new Promise((resolve, reject) => {
    server.once('error', reject)
    server.listen(0, '127.0.0.1', () => resolve((server.address() as AddressInfo).port))
  })
}

async function passOn(
  service: Service,
  request: http.IncomingMessage,
  response: http.ServerResponse,
): Promise<void> {
  const sent = await buffer(request)
  const chat = service.wireApi === 'chat' ? requestToChat(JSON.parse(sent.toString())) : undefined
  // A turn that is stopped closes its request, and the service must not go on at the user's cost.
  const stop = new AbortController()
  response.once('close', () => stop.abort())
  let answer: Response
  try {
    answer = await fetch(addressOf(service), {
      method: 'POST',
      headers: chat
        ? { 'content-type': 'application/json', authorization: request.headers.authorization ?? '' }
        : endToEnd(Object.entries(request.headers)),
      body: chat ? JSON.stringify(chat.body) : new Uint8Array(sent),
      signal: stop.signal,
    })
  } catch (error) {
    if (stop.signal.aborted) return
    const failed = failure(`The model service cannot be reached: ${reasonOf(error)}`)
    response.writeHead(200, eventStream).end(lineOf(failed))
    return
  }
  const key = request.headers.authorization?.replace(/^Bearer\s+/i, '')
  const clean = (text: string) => (key ? text.replaceAll(key, '[redacted]') : text)
  // The agent knows which refusals are worth another try.
  if (!answer.ok) {
    response.writeHead(answer.status, endToEnd([...answer.headers]))
    response.end(clean(await answer.text()))
  } else if (chat) {
    response.writeHead(200, eventStream)
    keepInTouch(response, () => true)
    await translateAnswer(answer, answerTranslator(chat.tools, randomUUID()), response, clean)
  } else {
    response.writeHead(200, endToEnd([...answer.headers]))
    let isBetweenEvents = true
    keepInTouch(response, () => isBetweenEvents)
    for await (const lines of linesOf(answer)) {
      response.write(clean(lines))
      isBetweenEvents = /(?:^|\n)\r?\n$/.test(lines)
    }
    response.end()
  }
}

/** After a stop the agent closes its request only when it is told something more, and without a word for some minutes
 * it gives up. While the model thinks or writes a large file there may be nothing to tell. */
function keepInTouch(response: http.ServerResponse, isBetweenEvents: () => boolean): void {
  const beat = lineOf({ type: 'response.created', response: {} })
  const timer = setInterval(() => isBetweenEvents() && response.write(beat), 1000)
  response.once('close', () => clearInterval(timer))
}

/** Headers that speak of one connection alone, or of a form of the content that `fetch` has undone. */
const ofOneConnection =
  /^(?:host|connection|keep-alive|transfer-encoding|content-length|content-encoding|accept-encoding|expect)$/

const endToEnd = (headers: [string, string | string[] | undefined][]): Record<string, string> =>
  Object.fromEntries(
    headers.flatMap(([name, value]) => (ofOneConnection.test(name) ? [] : [[name, String(value)]])),
  )

const eventStream = { 'content-type': 'text/event-stream' }
const lineOf = (event: ResponsesEvent) => `data: ${JSON.stringify(event)}\n\n`

async function translateAnswer(
  answer: Response,
  translator: ReturnType<typeof answerTranslator>,
  response: http.ServerResponse,
  clean: (text: string) => string,
): Promise<void> {
  const send = (events: ResponsesEvent[]) => {
    if (events.length > 0) response.write(events.map(lineOf).join(''))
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
  }
  // Cut off like the answer itself, the agent asks again.
  if (!isComplete && !translator.isFinished) return void response.destroy()
  send(translator.end())
  response.end()
}

/** What the lines of an event stream say. Nothing for those that only keep the connection alive; a line that belongs
 * to no such stream as it is. */
async function* dataOf(answer: Response): AsyncGenerator<string> {
  for await (const lines of linesOf(answer))
    for (const line of lines.split('\n')) {
      if (line.startsWith('data:')) yield line.slice(5).trim()
      else yield /^(?::|event:|id:|retry:)/.test(line) ? '' : line.trim()
    }
}

/** As they arrive, some at once, but none in two pieces. */
async function* linesOf({ body }: Response): AsyncGenerator<string> {
  if (!body) return
  const decoder = new TextDecoder()
  let rest = ''
  for await (const bytes of body) {
    const text = decoder.decode(bytes, { stream: true })
    const end = text.lastIndexOf('\n') + 1
    if (end > 0) yield rest + text.slice(0, end)
    rest = end > 0 ? text.slice(end) : rest + text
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

function reasonOf(error: unknown): string {
  const { cause, message } = error as Error & { cause?: { code?: string; message?: string } }
  return cause?.code ?? cause?.message ?? message
}
