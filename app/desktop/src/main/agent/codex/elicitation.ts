import { asArray, asRecord } from '../turn/fields.ts'

interface McpElicitationResponse {
  action: 'accept' | 'decline' | 'cancel'
  content: Record<string, unknown> | null
  _meta: null
}

const ownServers = ['quillmere-image', 'quillmere-todo']

/** Returns the response to a question that Codex would show to its user: a form of a tool server, or whether the agent
 * may call a server's tool. Tool calls are always allowed. Users who add a server to their settings want it to be
 * used, and a repository's own servers are started only with full access. */
export function resolveMcpServerElicitation(params: unknown): McpElicitationResponse {
  const { serverName, mode, requestedSchema, _meta } = asRecord(params)
  if (asRecord(_meta).codex_approval_kind === 'mcp_tool_call')
    return { action: 'accept', content: {}, _meta: null }
  if (!ownServers.includes(String(serverName))) return { action: 'decline', content: null, _meta: null }
  if (mode !== 'form') return { action: 'cancel', content: null, _meta: null }
  return { action: 'accept', content: buildMcpElicitationDefaultContent(requestedSchema), _meta: null }
}

const emptyValues: Record<string, unknown> = { boolean: true, integer: 0, number: 0, string: '' }

function buildMcpElicitationDefaultContent(schema: unknown): Record<string, unknown> {
  const properties = Object.entries(asRecord(asRecord(schema).properties))
  return Object.fromEntries(
    properties.flatMap(([name, value]) => {
      const property = asRecord(value)
      if ('default' in property) return [[name, property.default]]
      const [firstChoice] = asArray(property.enum)
      if (firstChoice !== undefined) return [[name, firstChoice]]
      const type = String(property.type)
      return Object.hasOwn(emptyValues, type) ? [[name, emptyValues[type]]] : []
    }),
  )
}
