import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import type { AgentProgressEvent, AgentTurnRuntimeState, AssistantDelta } from '@quillmere/domain/agent-turn'
import type { AgentPermissionMode } from '@quillmere/domain/permission-mode'
import { afterAll } from 'vitest'
import { CodexAppServerSession } from '../../app/desktop/src/main/agent/codex/session.ts'
import type { SessionRuntime } from '../../app/desktop/src/main/agent/session-records.ts'
import { type Ask, startGateway } from './model-gateway.ts'

export const scriptedModel = 'gpt-5.6-sol-zevavaduvu'

interface Program {
  command: string
  args: string[]
  env?: NodeJS.ProcessEnv
  cwd: string
  model?: string
  permissionMode?: AgentPermissionMode
  provider?: SessionRuntime['provider']
  codexHome?: string
  readsOnly?: boolean
}

/** Opens a session of the application with any program that speaks Codex's protocol. */
export function openSession({
  command,
  args,
  env,
  cwd,
  model = scriptedModel,
  permissionMode = 'full-access',
  provider = 'quillmere',
  codexHome,
  readsOnly,
}: Program) {
  return new CodexAppServerSession({
    userId: 'ada',
    taskId: 'task-1',
    cwd,
    runtime: {
      provider,
      codexHome,
      model,
      displayModel: model,
      thinkingLevel: 'high',
      quillmereTodoEnabled: false,
    } as SessionRuntime,
    permissionMode,
    readsOnly,
    prepareLaunch: async () => ({
      binary: command,
      env: env ?? { ...process.env, CODEX_HOME: join(cwd, '..', 'home') },
      command: () => ({ command, args, viaNode: false }),
      dispose: async () => {},
    }),
  })
}

const folders: string[] = []
afterAll(async () => {
  // Wait, because the last log entries are still being written after a session has ended.
  await pause(50)
  for (const folder of folders) rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
})

/** Creates a folder for a test. The application keeps its own data there, too, so that the test does not touch the
 * user's. */
export function makeFolder(): string {
  const root = mkdtempSync(join(tmpdir(), 'codex-'))
  folders.push(root)
  for (const name of ['home', 'tmp', 'tree', 'user']) mkdirSync(join(root, name))
  process.env.QUILLMERE_USER_HOME = join(root, 'user')
  return root
}

/** Opens a session that starts a recording instead of Codex. `lost` is the method of the agent's messages that are left
 * out. */
export function playRecording(recording: string, lost = '') {
  const player = join(import.meta.dirname, 'replay.mjs')
  const file = join(import.meta.dirname, 'recordings', `${recording}.jsonl`)
  return openSession({
    command: process.execPath,
    args: [player, file, lost],
    cwd: join(makeFolder(), 'tree'),
  })
}

/** Prepares the real Codex with a scripted model, in a new repository. */
export async function realCodex(script: (ask: Ask) => unknown, model = scriptedModel) {
  const root = makeFolder()
  const tree = join(root, 'tree')
  execFileSync('git', ['init', '-q'], { cwd: tree })
  const gateway = await startGateway(script)
  writeFileSync(
    join(root, 'home', 'config.toml'),
    `model = "${model}"\nmodel_provider = "quillmere"\n[model_providers.quillmere]\nname = "Test"\n` +
      `base_url = "${gateway.url}"\nwire_api = "responses"\nenv_key = "TEST_TOKEN"\n`,
  )
  const vendor = join(
    import.meta.dirname,
    `../../node_modules/@openai/codex-${process.platform}-${process.arch}/vendor`,
  )
  const command = join(vendor, readdirSync(vendor)[0]!, 'bin', 'codex')
  return {
    tree,
    gateway,
    settings: join(root, 'home', 'config.toml'),
    open: (
      permissionMode?: AgentPermissionMode,
      provider?: SessionRuntime['provider'],
      readsOnly?: boolean,
    ) =>
      openSession({
        permissionMode,
        provider,
        readsOnly,
        codexHome: join(root, 'home'),
        command,
        args: ['app-server', '--stdio', '--strict-config'],
        cwd: tree,
        model,
        env: {
          PATH: process.env.PATH,
          HOME: join(root, 'user'),
          CODEX_HOME: join(root, 'home'),
          TMPDIR: join(root, 'tmp'),
          TEST_TOKEN: 'token',
          // Block all requests to the network with a proxy that does not exist: Codex looks for plug-ins there.
          HTTPS_PROXY: 'http://127.0.0.1:9',
          NO_PROXY: '127.0.0.1',
        },
      }),
  }
}

/** Returns a shell command that starts a second shell, which keeps writing to a file while it runs. */
export const writeFor = (file: string) =>
  `echo begun; bash -c "while true; do date +%s%N > ${file}; sleep 0.05; done"; echo ended`

export async function isWritten(file: string): Promise<boolean> {
  const read = () => {
    try {
      return readFileSync(file, 'utf8')
    } catch {
      return ''
    }
  }
  const before = read()
  await pause(300)
  return read() !== before
}

/** Collects the events that a turn sends to the page. */
export function listener() {
  const lines: AgentProgressEvent[] = []
  const states: AgentTurnRuntimeState[] = []
  const waiting = new Set<() => void>()
  let streamed = ''
  const tell = () => {
    for (const check of [...waiting]) check()
  }
  return {
    lines,
    states,
    get streamed() {
      return streamed
    },
    callbacks: {
      onProgress: (event: AgentProgressEvent) => {
        lines.push(event)
        tell()
      },
      onAssistantDelta: ({ delta }: AssistantDelta) => {
        streamed += delta
        tell()
      },
      onRuntimeEvent: (event: AgentTurnRuntimeState) => {
        states.push(event)
        tell()
      },
    },
    /** Resolves as soon as `holds` returns true. Checks this after every event. */
    until(holds: () => boolean): Promise<void> {
      return new Promise((resolve) => {
        const check = () => {
          if (!holds()) return
          waiting.delete(check)
          resolve()
        }
        waiting.add(check)
        check()
      })
    },
  }
}
