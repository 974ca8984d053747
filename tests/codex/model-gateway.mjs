// A scripted model service for the real Codex: POST /v1/responses on loopback.
//   const gateway = await startGateway(async (ask) => (ask.n === 1 ? ask.run('ls') : ask.say('Done.')))
// `ask.n` counts the requests of one thread; `ask.sub` is true for a collaborator's request.
import http from 'node:http'
import { setTimeout as pause } from 'node:timers/promises'

export async function startGateway(script) {
  const calls = []
  const perThread = new Map()
  const server = http.createServer(async (request, response) => {
    if (request.method !== 'POST' || !request.url.endsWith('/responses')) {
      response.writeHead(404).end('{}')
      return
    }
    const chunks = []
    for await (const chunk of request) chunks.push(chunk)
    const body = JSON.parse(Buffer.concat(chunks).toString())
    // push returns the new length, so call numbers the requests of all threads from 1 and keeps
    // the ids built from it different between requests.
    const call = calls.push({ headers: request.headers, body })
    const thread = request.headers['thread-id']
    const n = (perThread.get(thread) ?? 0) + 1
    perThread.set(thread, n)
    // The head is sent with the first event, not earlier, so that a script can still choose an
    // error status with fail.
    const event = (type, fields = {}) => {
      if (!response.headersSent) response.writeHead(200, { 'content-type': 'text/event-stream' })
      response.write(`data: ${JSON.stringify({ type, ...fields })}\n\n`)
    }
    const item = (value) => event('response.output_item.done', { output_index: 0, item: value })
    // The gpt-5.6 family gets its tools inside JavaScript.
    const scripted = body.input.some(({ type }) => type === 'additional_tools')
    let ended = false
    const ask = {
      n,
      body,
      sub: Boolean(request.headers['x-openai-subagent']),
      // Sends the text as a stream: the empty item, its pieces, then the whole item. The split
      // keeps each space with the word before it, so "All done." goes out as "All " and "done."
      // and the pieces join to the same text. A script must await or return this promise, or the
      // response completes before the words are out.
      async say(text, { delay = 5 } = {}) {
        const message = { type: 'message', role: 'assistant', id: `msg_${call}` }
        event('response.output_item.added', { output_index: 0, item: { ...message, content: [] } })
        for (const word of text.split(/(?<= )/)) {
          event('response.output_text.delta', { item_id: message.id, content_index: 0, delta: word })
          await pause(delay)
        }
        item({ ...message, content: [{ type: 'output_text', text }] })
      },
      call(name, args, namespace) {
        const id = { id: `fc_${call}`, call_id: `call_${call}` }
        item({ type: 'function_call', ...id, name, namespace, arguments: JSON.stringify(args) })
      },
      // For "ls", a scripted model gets a line of JavaScript that calls
      // tools.exec_command({"cmd":"ls"}) and prints the result; other models get a plain function
      // call. JSON.stringify also escapes quotes in the command.
      run(cmd) {
        if (!scripted) return ask.call('exec_command', { cmd })
        const input = `const r = await tools.exec_command(${JSON.stringify({ cmd })}); text(r);`
        item({ type: 'custom_tool_call', id: `ctc_${call}`, call_id: `call_${call}`, name: 'exec', input })
      },
      // Must come before any event, because the head can be written only once. The flag keeps the
      // handler from adding a completion to the ended response.
      fail(status, error) {
        ended = true
        response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify({ error }))
      },
    }
    await script(ask)
    // The client may have hung up while the script ran, and then there is nobody to complete the
    // response for.
    if (ended || response.destroyed) return
    const usage = { input_tokens: 10, output_tokens: 5, total_tokens: 15 }
    event('response.completed', { response: { id: `resp_${call}`, usage } })
    response.end()
  })
  // Port 0 lets the system pick a free port, which is known only once the server listens.
  await new Promise((resolve) => server.listen(0, '127.0.0.1', resolve))
  return {
    url: `http://127.0.0.1:${server.address().port}/v1`,
    calls,
    close() {
      // close alone would wait for streams that are still open, so these are cut first.
      server.closeAllConnections()
      server.close()
    },
  }
}
