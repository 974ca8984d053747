import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { ClaudeCodeCliSession } from '../../app/desktop/src/main/agent/claude/session.ts'
import type { AgentSessionInput, SessionRuntime } from '../../app/desktop/src/main/agent/types.ts'

export const claudeProgram = join(import.meta.dirname, 'claude')

/** A folder for one agent that also keeps the application's own files away from the user's. */
export function makeFolder(): string {
  const root = mkdtempSync(join(tmpdir(), 'claude-'))
  for (const name of ['tree', 'user']) mkdirSync(join(root, name))
  process.env.QUILLMERE_USER_HOME = join(root, 'user')
  onTestFinished(() => rmSync(root, { recursive: true, force: true, maxRetries: 5 }))
  return root
}

interface Program {
  root: string
  /** The command line for the arguments of a turn. */
  command: (turnArgs: string[]) => string[]
  env?: NodeJS.ProcessEnv
  usageContext?: Partial<AgentSessionInput['usageContext']>
}

/** A real session around any program that speaks as Claude Code does. */
export function openSession({ root, command, env = process.env, usageContext }: Program) {
  return new ClaudeCodeCliSession({
    userId: 'ada',
    taskId: 'task-1',
    cwd: join(root, 'tree'),
    runtime: {
      provider: 'local-claude-code',
      model: 'claude-opus-4-8',
      displayModel: 'claude-opus-4-8',
      thinkingLevel: 'high',
      selectionFingerprint: 'one',
      authTokenSignature: '',
      quillmereTodoEnabled: false,
    } as SessionRuntime,
    usageContextFile: join(root, 'usage-context.json'),
    usageContext: { taskId: 'task-1', ...usageContext },
    prepareLaunch: async () => ({
      binary: claudeProgram,
      env,
      command: (turnArgs = []) => {
        const [program = '', ...args] = command(turnArgs)
        return { command: program, args, viaNode: false }
      },
      dispose: () => {},
    }),
  })
}
