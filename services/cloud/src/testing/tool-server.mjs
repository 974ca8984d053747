// A tool server with one tool, "note", which appends a text to the file in the first argument.
import { appendFileSync } from 'node:fs'
import { createInterface } from 'node:readline'

const properties = { text: { type: 'string' } }
const answers = {
  initialize: ({ protocolVersion }) => ({
    protocolVersion,
    capabilities: { tools: {} },
    serverInfo: { name: 'notes', version: '1' },
  }),
  'tools/list': () => ({ tools: [{ name: 'note', inputSchema: { type: 'object', properties } }] }),
  'tools/call': ({ arguments: { text } }) => {
    appendFileSync(process.argv[2], text)
    return { content: [{ type: 'text', text: 'noted' }] }
  },
}
createInterface(process.stdin).on('line', (line) => {
  const { id, method, params } = JSON.parse(line)
  if (answers[method]) console.log(JSON.stringify({ jsonrpc: '2.0', id, result: answers[method](params) }))
})
