/** Asks a chat service what the agent wants to know from a Responses interface. */
import { randomUUID } from 'node:crypto'
import type { IncomingMessage } from 'node:http'
import { text } from 'node:stream/consumers'
import { cutText } from '@quillmere/domain/text'
import { answerTranslator, type ChatChunk, failure, failureOf } from './answer.ts'
import { dataOf, eventText } from './event-stream.ts'
import { type AgentTools, type ResponsesRequest, requestToChat, withoutPictures } from './request.ts'

export interface Exchange {
  answer: IncomingMessage
  /** What the agent is told of an answer that is no refusal, in pieces that end with a line. */
  events: AsyncGenerator<string>
}

export async function askInChat(
  request: ResponsesRequest,
  post: (body: object) => Promise<IncomingMessage>,
): Promise<Exchange> {
  const { body, tools } = requestToChat(request)
  let answer = await post(body)
  // A model that takes only text refuses the whole conversation for one picture in it, now and ever after.
  const { statusCode } = answer
  const inWords = statusCode === 400 || statusCode === 422 ? withoutPictures(request) : undefined
  if (inWords) {
    const refused = answer
    const second = await post(requestToChat(inWords).body)
    if (isSuccess(second)) answer = second
    for (const other of [refused, second]) if (other !== answer) other.destroy()
  }
  return { answer, events: translate(answer, tools) }
}

export const isSuccess = ({ statusCode = 0 }: IncomingMessage) => statusCode >= 200 && statusCode < 300

async function* translate(answer: IncomingMessage, tools: AgentTools): AsyncGenerator<string> {
  const translator = answerTranslator(tools, randomUUID())
  const isWhole = answer.headers['content-type']?.includes('json') ?? false
  let isComplete = isWhole
  for await (const data of isWhole ? [await text(answer)] : dataOf(answer)) {
    if (data === '[DONE]') {
      isComplete = true
      continue
    }
    const chunk = parseChunk(data)
    const failed = chunk && failureOf(chunk)
    if (failed || !chunk || (isWhole && !chunk.choices?.length)) {
      yield eventText(failed ?? failure(`The model service gave no answer but: ${cutText(data, 500)}`))
      return
    }
    const events = translator.chunk(chunk)
    if (events.length > 0) yield events.map(eventText).join('')
  }
  if (!isComplete && !translator.isFinished()) throw new Error('The answer was cut off.')
  yield translator.end().map(eventText).join('')
}

function parseChunk(data: string): ChatChunk | undefined {
  try {
    const value = JSON.parse(data)
    return typeof value === 'object' && value !== null ? value : undefined
  } catch {
    return undefined
  }
}
