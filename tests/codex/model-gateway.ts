// A scripted model service for the real Codex: POST /v1/responses on loopback.
//   const gateway = await startGateway((ask) => (ask.n === 1 ? ask.run('ls') : ask.say('Done.')))
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import { setTimeout as pause } from 'node:timers/promises'

interface ModelRequest {
  model: string
  input: { type: string }[]
}

/** One request of the agent, and the functions that respond to it. */
export interface Ask {
  /** Number of this request within its thread, starting at 1. */
  n: number
  body: ModelRequest
  /** True if a sub-agent has sent this request. */
  sub: boolean
  /** True for the gpt-5.6 models. They call their tools from JavaScript, and their sub-agents work differently. */
  scripted: boolean
  /** Length of the conversation in tokens, as the response reports it. Above about 230,000, Codex compacts the
   * conversation. */
  tokens: number
  say(text: string, options?: { delay?: number }): Promise<void>
  call(name: string, args: unknown, namespace?: string): void
  run(command: string): void
  /** Rejects the request. The turn fails immediately, because Codex does not retry such a request. */
  refuse(message?: string): void
  /** The Authorization header, which shows whose account pays for the request. */
  key: string | undefined
  /** Sends encrypted reasoning, which only the service can decrypt. */
  think(sealed: string): void
}

export async function startGateway(script: (ask: Ask) => unknown) {
  const calls: ModelRequest[] = []
  const perThread = new Map<unknown, number>()
  const server = http.createServer(async (request, response) => {
    if (request.method !== 'POST' || !request.url?.endsWith('/responses')) {
      response.writeHead(404).end('{}')
      return
    }
    const chunks: Buffer[] = []
    for await (const chunk of request) chunks.push(chunk)
    const body: ModelRequest = JSON.parse(Buffer.concat(chunks).toString())
    const call = calls.push(body)
    const thread = request.headers['thread-id']
    const n = (perThread.get(thread) ?? 0) + 1
    perThread.set(thread, n)
    response.writeHead(200, { 'content-type': 'text/event-stream' })
    const event = (type: string, fields = {}) =>
      response.write(`data: ${JSON.stringify({ type, ...fields })}\n\n`)
    const item = (value: unknown) => event('response.output_item.done', { output_index: 0, item: value })
    const ask: Ask = {
      n,
      body,
      sub: Boolean(request.headers['x-openai-subagent']),
      scripted: body.input.some(({ type }) => type === 'additional_tools'),
      tokens: 10,
      async say(text, { delay = 5 } = {}) {
        const message = { type: 'message', role: 'assistant', id: `msg_${call}` }
        event('response.output_item.added', { output_index: 0, item: { ...message, content: [] } })
        for (const word of text.split(/(?<= )/)) {
          if (response.destroyed) return
          event('response.output_text.delta', { item_id: message.id, content_index: 0, delta: word })
          await pause(delay)
        }
        item({ ...message, content: [{ type: 'output_text', text }] })
      },
      call(name, args, namespace) {
        const id = { id: `fc_${call}`, call_id: `call_${call}` }
        item({ type: 'function_call', ...id, name, namespace, arguments: JSON.stringify(args) })
      },
      run(cmd) {
        if (!ask.scripted) return ask.call('exec_command', { cmd })
        const input = `const r = await tools.exec_command(${JSON.stringify({ cmd })}); text(r);`
        item({ type: 'custom_tool_call', id: `ctc_${call}`, call_id: `call_${call}`, name: 'exec', input })
      },
      key: request.headers.authorization,
      think: (encrypted_content) =>
        item({ type: 'reasoning', id: `rs_${call}`, summary: [], encrypted_content }),
      refuse(message) {
        const error = message
          ? { code: 'invalid_prompt', message }
          : { code: 'insufficient_quota', message: 'none left' }
        event('response.failed', { response: { id: `resp_${call}`, error } })
        response.end()
      },
    }
    await script(ask)
    if (response.writableEnded) return
    const usage = { input_tokens: ask.tokens, output_tokens: 5, total_tokens: ask.tokens + 5 }
    event('response.completed', { response: { id: `resp_${call}`, usage } })
    response.end()
  })
  await new Promise<void>((resolve) => {
    server.listen(0, '127.0.0.1', resolve)
  })
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`,
    calls,
    close() {
      server.closeAllConnections()
      server.close()
    },
  }
}
