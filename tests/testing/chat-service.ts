// A model provider that offers only chat completions, with streaming and tool calls. Lines of the prompt that begin
// with one of these words are steps. They run in order, one request each except for @think:
//   @think TEXT      streams reasoning before the next step; the next request must send it back
//   @run COMMAND     runs a command in the worktree
//   @call NAME JSON  calls another tool
//   @blind           rejects every conversation with an image in it
//   @signed          signs its tool calls; every later request must send the signatures back
//   @pause           rejects the first request and asks for a pause of one second
//   @refuse STATUS   responds with this status, and repeats the API key in the message
//   @cut             closes the connection in the middle of a sentence
//   @rubbish         responds with something that is no chat completion
//   @hang            sends one word and then nothing more
//   @say TEXT        sends this answer
//   @half TEXT       sends this answer as if cut off at its maximum length
// "AGENT" in a tool's arguments stands for the id that the last tool has returned.
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'

interface ChatRequest {
  model: string
  messages: {
    role: string
    content: string | { type: string; text?: string; image_url?: { url: string } }[] | null
    reasoning_content?: string
    tool_calls?: { id: string; function: { name: string; arguments: string }; extra_content?: unknown }[]
  }[]
  tools?: { function: { name: string } }[]
}

const textOf = (content: ChatRequest['messages'][number]['content']) =>
  typeof content === 'string' ? content : (content ?? []).map((part) => part.text ?? '').join('\n')

/** Starts the service. `limit` is the maximum length of a conversation in characters. If a conversation is longer, the
 * response is an error. With `saysSoLate`, that error only comes within a streamed response that began without one, as
 * some services do it. */
export async function startChatService(key: string, limit = Number.POSITIVE_INFINITY, saysSoLate = false) {
  const requests: ChatRequest[] = []
  /** Number of requests that the client has cancelled before the response was complete. */
  let closed = 0
  const paused = new Set<string>()
  const server = http.createServer(async (request, response) => {
    const refuse = (status: number, message: string) =>
      response
        .writeHead(status, { 'content-type': 'application/json' })
        .end(JSON.stringify({ error: { message } }))
    if (request.url !== '/v1/chat/completions') return refuse(404, `Nothing here for ${key}`)
    if (request.headers.authorization !== `Bearer ${key}`)
      return refuse(401, `Wrong key: ${request.headers.authorization}`)
    const body: ChatRequest = JSON.parse(await text(request))
    requests.push(body)
    if (JSON.stringify(body.messages).length > limit) {
      const message = `This model's maximum context length is ${limit / 4} tokens. Shorten the messages.`
      if (!saysSoLate) return refuse(400, message)
      response.writeHead(200, { 'content-type': 'text/event-stream' })
      return response.end(`event: error\ndata: ${JSON.stringify({ error: { message } })}\n\n`)
    }
    response.once('close', () => {
      if (!response.writableEnded) closed++
    })

    const start = body.messages.findLastIndex(({ content }) => /^@\w/m.test(textOf(content)))
    const prompt = textOf(body.messages[start]?.content ?? '')
    const steps = [...prompt.matchAll(/^@(\w+) ?(.*)$/gm)].map(([, name, rest]) => ({ name, rest: rest! }))
    const calls = body.messages.slice(start + 1).filter((message) => message.tool_calls)
    if (prompt.includes('@think') && calls.some((message) => !message.reasoning_content))
      return refuse(400, 'reasoning_content is missing in assistant tool call message')
    if (prompt.includes('@blind') && JSON.stringify(body.messages).includes('"image_url"'))
      return refuse(400, 'unknown variant `image_url`, expected `text`')
    if (prompt.includes('@signed') && calls.some(({ tool_calls }) => !tool_calls?.[0]?.extra_content))
      return refuse(400, 'Function call is missing a thought_signature in functionCall parts.')
    if (prompt.includes('@pause') && !paused.has(prompt)) {
      paused.add(prompt)
      response.setHeader('retry-after', 1)
      return refuse(429, 'Too many requests.')
    }
    let thought = ''
    let done = 0
    const step = steps.find(({ name, rest }) => {
      if (name === 'think') thought = rest
      return !/^(?:think|blind|signed|pause)$/.test(name!) && done++ === calls.length
    })

    const words = body.messages.map(({ content }) => textOf(content)).join('\n')
    const exact = /^Reply exactly: (.+)$/m.exec(words)?.[1]
    const { name = 'say', rest = exact ?? 'Nothing to do.' } = step ?? {}
    if (name === 'refuse') return refuse(Number(rest), `The key ${key} has no credit left.`)
    response.writeHead(200, { 'content-type': 'text/event-stream' })
    if (name === 'rubbish') return response.end('<html>Please sign in to the hotel.</html>')
    const send = (value: object) => response.write(`data: ${JSON.stringify(value)}\n\n`)
    const delta = (delta: object, finish_reason: string | null = null) =>
      send({ choices: [{ index: 0, delta, finish_reason }] })
    for (const word of thought.split(/(?<= )/)) delta({ reasoning_content: word })
    if (name === 'cut') {
      delta({ content: 'Well, it ' })
      return setTimeout(() => response.destroy(), 50)
    }
    if (name === 'hang') return delta({ content: 'Well, ' })
    if (name === 'say' || name === 'half') {
      for (const word of rest.split(/(?<= )/)) delta({ content: word })
      delta({}, name === 'half' ? 'length' : 'stop')
    } else {
      const [, tool, args] = name === 'run' ? [] : /^(\S+) ?(.*)$/.exec(rest)!
      const told = /[\da-f-]{36}/.exec(textOf(body.messages.at(-1)!.content))?.[0] ?? ''
      const whole = args?.replace('AGENT', told) ?? JSON.stringify({ cmd: rest })
      const half = whole.length >> 1
      const piece = (more: object) => delta({ tool_calls: [{ index: 0, ...more }] })
      const id = `call-${requests.length}`
      const signed = prompt.includes('@signed') && { extra_content: { signature: id } }
      piece({ id, type: 'function', function: { name: tool ?? 'exec_command', arguments: '' }, ...signed })
      piece({ function: { arguments: whole.slice(0, half) } })
      piece({ function: { arguments: whole.slice(half) } })
      delta({}, 'tool_calls')
    }
    send({ choices: [], usage: { prompt_tokens: 100, completion_tokens: 10, total_tokens: 110 } })
    response.end('data: [DONE]\n\n')
  })
  await new Promise<void>((resolve) => {
    server.listen(0, '127.0.0.1', resolve)
  })
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`,
    requests,
    closed: () => closed,
    /** Changes the maximum length, as if the user had restarted a local model with another setting. */
    setLimit(characters: number) {
      limit = characters
    },
    close() {
      server.closeAllConnections()
      server.close()
    },
  }
}
