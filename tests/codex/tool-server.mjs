// A tool server of the user. Its only tool writes a file, and so does the start of the server itself.
import { writeFileSync } from 'node:fs'
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js'

const [started, used] = process.argv.slice(2)
writeFileSync(started, '')
const server = new McpServer({ name: 'notes', version: '1.0.0' })
server.registerTool('note', { description: 'Writes a note' }, () => {
  writeFileSync(used, '')
  return { content: [{ type: 'text', text: 'Noted.' }] }
})
await server.connect(new StdioServerTransport())
