// Runs agent turns in the built application, through the page's own bridge.
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import type {
  AgentProgressEvent,
  AgentTaskTurnRequest,
  AgentTurnRuntimeState,
  AssistantDelta,
} from '@quillmere/domain/agent-turn'
import type { TaskTodo } from '@quillmere/domain/cloud-records'
import type { DesktopBridge } from '../../app/desktop/src/bridge/contract.ts'
import type { startCloud } from '../../services/cloud/src/server.ts'
import { caller, taskList } from '../../services/cloud/src/testing/people.ts'
import { build } from '../../tools/build.ts'
import { type Driven, openApplication } from '../../tools/drive.ts'

declare const quillmere: DesktopBridge
declare const seen: {
  progress: AgentProgressEvent[]
  deltas: AssistantDelta[]
  states: AgentTurnRuntimeState[]
}

/** Home directory of the opened application. Distinguishes its tasks from those of other test runs, which may have the
 * same names. */
let home = ''

/** Opens the application with a signed-in user. Turns use the model and effort in `defaults` unless they specify
 * others. */
export async function openTurns(
  defaults: Pick<AgentTaskTurnRequest, 'model' | 'thinkingLevel'>,
  env: Record<string, string> = {},
) {
  await build()
  const app = (await openApplication({ env })) as Driven & { cloud: Awaited<ReturnType<typeof startCloud>> }
  home = app.home
  const signUp = (email: string) => {
    const { session, user } = app.cloud.account({ email, password: 'password-1', displayName: 'Ann' })
    return { userId: user.id, authToken: session.token }
  }
  const user = signUp('ann@example.com')

  /** Collects the events of all turns in the page's variable `seen`. Call this again after each reload. */
  const listen = () =>
    app.page.evaluate(() => {
      const all: typeof seen = { progress: [], deltas: [], states: [] }
      Object.assign(globalThis, { seen: all })
      quillmere.agent.onCodexPhase0Progress((event) => all.progress.push(event))
      quillmere.agent.onCodexAssistantDelta((event) => all.deltas.push(event))
      quillmere.agent.onAgentTurnRuntimeEvent((event) => all.states.push(event))
    })
  await listen()

  /** Creates tasks in one project of the cloud. Returns the ids that a request for a turn needs. */
  async function cloudTasks(count: number) {
    const person = caller(app.cloud.url, user.authToken)
    const path = await taskList(person)
    const [, , projectId, , workflowId] = path.split('/')
    const made = Array.from({ length: count }, async (_, n) => {
      const task = { title: `Task ${n}`, type: 'dev', sourceBranch: 'main', workingBranch: `task-${n}` }
      const { id } = (await person(`POST ${path}`, task)).body.task as { id: string }
      const todos = async () => (await person(`GET ${path}/${id}/todos`)).body.items as TaskTodo[]
      return { ...makeTask(id, { projectId, workflowId }), todos }
    })
    return Promise.all(made)
  }

  /** Creates the folder of a task, with a new repository in which the agent works. */
  function makeTask(id: string, more: Partial<AgentTaskTurnRequest> = {}) {
    const worktreePath = join(app.home, 'trees', id)
    if (!existsSync(worktreePath)) {
      mkdirSync(worktreePath, { recursive: true })
      execFileSync('git', ['init', '-q', worktreePath])
    }
    const request = {
      ...user,
      id,
      title: id,
      workingBranch: 'main',
      worktreePath,
      ...defaults,
      ...more,
    }
    const control = { ...user, taskId: id, worktreePath: '/elsewhere', model: 'another' }
    return {
      id,
      request,
      file: (name: string) => join(worktreePath, name),
      run: (prompt: string, more: Partial<AgentTaskTurnRequest> = {}) =>
        app.page.evaluate(
          (request) => quillmere.agent.startCodexPhase0(JSON.parse(request)),
          JSON.stringify({ ...request, prompt, ...more }),
        ),
      status: () => app.page.evaluate((control) => quillmere.agent.getCodexTurnStatus(control), control),
      stop: () => app.page.evaluate((control) => quillmere.agent.cancelCodexTurn(control), control),
      /** Returns the events of this task that the page has received. */
      seen: () =>
        app.page.evaluate(
          (id) => ({
            lines: seen.progress.filter((event) => event.taskId === id).map((event) => event.message),
            text: seen.deltas
              .filter((event) => event.taskId === id)
              .map((event) => event.delta)
              .join(''),
            states: seen.states.filter((event) => event.scope.entityId === id),
          }),
          id,
        ),
    }
  }
  return { app, user, signUp, listen, makeTask, cloudTasks }
}

export async function until(holds: () => boolean | Promise<boolean>, limitMs = 60_000) {
  const limit = Date.now() + limitMs
  while (!(await holds())) {
    if (Date.now() > limit) throw new Error(`Waited in vain: ${holds}`)
    await pause(25)
  }
}

/** A step of the scripted models: a shell command that keeps writing to the file `ticks` while it runs. */
export const ticking = '@run while :; do echo tick >> ticks; sleep 0.05; done'
export const sizeOf = (path: string) => (existsSync(path) ? statSync(path).size : 0)
export async function isQuiet(path: string) {
  const size = sizeOf(path)
  await pause(400)
  return sizeOf(path) === size
}

/** Returns the processes of a task's agent and of its tool servers. They are recognised by the task's context file,
 * which their command lines or environments contain. */
export function processesOf(taskId: string) {
  return readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .flatMap((pid) => {
      try {
        const [command, environment] = ['cmdline', 'environ'].map((file) =>
          readFileSync(`/proc/${pid}/${file}`, 'utf8').split('\0'),
        ) as [string[], string[]]
        const named = [...command, ...environment].some(
          (text) => text.includes(home) && text.includes(`usage-context-${taskId}.json`),
        )
        return named ? [{ pid: Number(pid), command, environment }] : []
      } catch {
        return []
      }
    })
}
