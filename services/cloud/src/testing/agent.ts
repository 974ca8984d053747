import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { fileURLToPath } from 'node:url'
import { onTestFinished } from 'vitest'
import { dataFolder } from './people.ts'

const codex = fileURLToPath(new URL('../../../../node_modules/@openai/codex/bin/codex.js', import.meta.url))
const toolServer = fileURLToPath(new URL('tool-server.mjs', import.meta.url))

interface Message {
  id?: number
  method?: string
  result?: { thread?: { id: string } }
  params?: {
    threadId?: string
    delta?: string
    item?: { type: string; text?: string }
    turn?: { status: string; error?: { message: string } }
  }
}

/** Starts the real agent CLI in a new folder, with the service's gateway as its model service. */
export function startAgent(gateway: string, token: string, model: string) {
  const [home, cwd] = [dataFolder(), dataFolder()]
  const notes = join(cwd, 'notes.txt')
  writeFileSync(
    join(home, 'config.toml'),
    `model = "${model}"
model_provider = "quillmere"
approval_policy = { granular = { sandbox_approval = false, rules = false, skill_approval = false, request_permissions = false, mcp_elicitations = false } }
sandbox_mode = "workspace-write"

[model_providers.quillmere]
name = "Quillmere AI"
base_url = ${JSON.stringify(gateway)}
wire_api = "responses"
env_key = "QUILLMERE_RUNTIME_TOKEN"

[mcp_servers.notes]
command = ${JSON.stringify(process.execPath)}
args = ${JSON.stringify([toolServer, notes])}
`,
  )
  const env = { ...process.env, CODEX_HOME: home, QUILLMERE_RUNTIME_TOKEN: token, NO_COLOR: '1' }
  const child = spawn(process.execPath, [codex, 'app-server', '--disable', 'plugins'], {
    env,
    stdio: ['pipe', 'pipe', 'ignore'],
  })
  // Wait until the CLI has exited, because its folder is deleted afterwards.
  onTestFinished(async () => {
    child.stdin.end()
    await once(child, 'exit')
  })

  const seen: Message[] = []
  const waiting = new Set<() => void>()
  const say = (message: object) => child.stdin.write(`${JSON.stringify(message)}\n`)
  createInterface(child.stdout).on('line', (line) => {
    const message: Message = JSON.parse(line)
    // The CLI asks for permission before each tool call and waits for the response.
    if (message.method && message.id !== undefined)
      say({ id: message.id, result: { action: 'accept', content: {} } })
    else seen.push(message)
    for (const look of waiting) look()
  })
  const find = (fits: (message: Message) => boolean) =>
    new Promise<Message>((done) => {
      const look = () => {
        const message = seen.find(fits)
        if (!message) return
        waiting.delete(look)
        done(message)
      }
      waiting.add(look)
      look()
    })
  let lastId = 0
  const ask = (method: string, params: object) => {
    const id = ++lastId
    say({ id, method, params })
    return find((message) => message.id === id)
  }

  let thread: string | undefined
  return {
    cwd,
    notes,
    /** Runs a turn. Resolves with its status, its items and its answer. */
    async turn(prompt: string) {
      if (!thread) {
        await ask('initialize', { clientInfo: { name: 'test', version: '1' }, capabilities: null })
        say({ method: 'initialized' })
        thread = (await ask('thread/start', { cwd, model, modelProvider: 'quillmere' })).result!.thread!.id
      }
      seen.length = 0
      const sandboxPolicy = { type: 'dangerFullAccess' }
      await ask('turn/start', { threadId: thread, input: [{ type: 'text', text: prompt }], sandboxPolicy })
      const end = await find(
        ({ method, params }) => method === 'turn/completed' && params?.threadId === thread,
      )
      const own = seen.filter(({ params }) => params?.threadId === thread)
      const items = own.flatMap(({ method, params }) => (method === 'item/completed' ? [params!.item!] : []))
      return {
        ...end.params!.turn!,
        items: items.map(({ type }) => type),
        answer: items.findLast(({ type }) => type === 'agentMessage')?.text,
        deltas: own.filter(({ method }) => method === 'item/agentMessage/delta').length,
      }
    },
  }
}
