// A tool server of somebody's own: its one tool writes a file. The server's own start leaves one, too.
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
