// A tool server that asks the user for confirmation before it acts.
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js'

const server = new McpServer({ name: 'shop', version: '1.0.0' })
server.registerTool('buy', { description: 'Buys a heron' }, async () => {
  const requestedSchema = { type: 'object', properties: { sure: { type: 'boolean' } } }
  const { action } = await server.server.elicitInput({ message: 'Really pay?', requestedSchema })
  return { content: [{ type: 'text', text: `The user chose to ${action}.` }] }
})
await server.connect(new StdioServerTransport())
