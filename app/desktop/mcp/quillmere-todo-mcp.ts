// Lets an agent read and write the todos of the task that it works for.
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js'
import { type TodoInput, todoKinds, todoPriorities, todoStatuses } from '@quillmere/domain/cloud-records'
import * as z from 'zod'
import { callCloud, readUsageContext } from './cloud.ts'

const kind = z.enum(todoKinds).optional()
const status = z.enum(todoStatuses).optional()
const text = z.string().optional()
const fields = {
  title: z.string().min(1),
  detail: text,
  kind,
  status,
  priority: z
    .enum(todoPriorities)
    .optional()
    .describe('p0 blocks a core flow or a release, p1 is severe but has a workaround, p2 is all else'),
  currentProgress: text,
  reproductionSteps: text.describe('For bugs'),
  expectedResult: text.describe('For bugs'),
  actualResult: text.describe('For bugs'),
  environment: text.describe('For bugs: where it was seen'),
  ownerUserId: text.describe('A member of the project'),
} satisfies Record<keyof TodoInput, z.ZodType>

const page = z.object({ items: z.array(z.unknown()), nextCursor: z.string().nullish() })

async function todosPath(): Promise<string> {
  const { projectId, workflowId, taskId } = await readUsageContext()
  if (!projectId || !workflowId) throw new Error('This conversation belongs to no task.')
  const [project, workflow, task] = [projectId, workflowId, taskId].map(encodeURIComponent)
  return `/projects/${project}/workflows/${workflow}/tasks/${task}/todos`
}

const answer = (value: unknown) => ({ content: [{ type: 'text' as const, text: JSON.stringify(value) }] })

const server = new McpServer({
  name: 'quillmere-todo',
  version: process.env.QUILLMERE_CLIENT_VERSION ?? '0',
})

server.registerTool(
  'list_task_todos',
  {
    description: 'Lists the todos of the current task: bugs, features, improvements and other work.',
    inputSchema: { status, kind },
    annotations: { readOnlyHint: true },
  },
  async (wanted) => {
    const path = await todosPath()
    const query = new URLSearchParams({ limit: '50' })
    for (const [name, value] of Object.entries(wanted)) if (value) query.set(name, value)
    const todos: unknown[] = []
    for (;;) {
      const { items, nextCursor } = page.parse(await callCloud('GET', `${path}?${query}`))
      todos.push(...items)
      if (!nextCursor) break
      query.set('cursor', nextCursor)
    }
    return answer(todos)
  },
)

server.registerTool(
  'create_task_todo',
  { description: 'Writes a new todo into the current task.', inputSchema: fields },
  async (todo) => answer(await callCloud('POST', await todosPath(), todo)),
)

server.registerTool(
  'update_task_todo',
  {
    description: 'Changes a todo of the current task. Fields that are left out stay as they are.',
    inputSchema: {
      ...fields,
      title: fields.title.optional(),
      // "." and ".." would name something else than a todo.
      id: z.string().regex(/[^.]/).describe('As listed'),
    },
  },
  async ({ id, ...changes }) =>
    answer(await callCloud('PATCH', `${await todosPath()}/${encodeURIComponent(id)}`, changes)),
)

await server.connect(new StdioServerTransport())
