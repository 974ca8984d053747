import type { AuthSession, Task } from '@quillmere/domain/cloud-records'
import type { TaskWorkspaceBinding } from '@quillmere/domain/workspace-records'
import { createRoot } from 'solid-js'
import { onTestFinished, vi } from 'vitest'
import { createProject } from '../../../cloud/projects.ts'
import { createTask } from '../../../cloud/tasks.ts'
import { createWorkflow } from '../../../cloud/workflows.ts'
import { cancelRendererTasks } from '../../../lib/scheduler.ts'
import type { useCloud } from '../../../lib/testing/signed-in.ts'
import { followWork } from '../../../lib/work.ts'
import { createPage } from '../../page.ts'
import { createSignOut } from '../../signed-in-user.ts'
import { createWork } from '../../work.ts'
import { scriptAgents } from './scripted-agents.ts'

const wait = { timeout: 60_000, interval: 5 }

/** Somebody's project with tasks in one workflow. */
export async function seedTasks({ session: { token } }: AuthSession, ...titles: string[]): Promise<Task[]> {
  const project = await createProject(token, {
    name: 'Mere',
    repositoryUrl: 'https://example.com/mere.git',
    projectRules: 'Be kind.',
    preferredLanguage: 'zh-CN',
    memberEmails: [],
  })
  const workflow = await createWorkflow(token, project.id, {
    name: 'Main',
    description: '',
    workflowRules: 'Be brief.',
  })
  const made: Task[] = []
  for (const title of titles)
    made.push(
      await createTask(token, project.id, workflow.id, {
        title,
        description: '',
        type: 'dev',
        sourceBranch: 'main',
        workingBranch: `task/${title}`,
        trackingBranch: 'origin/main',
      }),
    )
  return made
}

/** The whole page but what it draws, with a main process whose agents the test leads. What happens is gathered in
 * `events`, in order. */
export async function openWork(kit: ReturnType<typeof useCloud>, user: AuthSession, tasks: Task[]) {
  standInForWindow()
  const events: string[] = []
  const agents = scriptAgents(kit.main.bridge, events)
  onTestFinished(agents.restart)
  Object.assign(kit.main.bridge, scriptWorkspace(events))
  const work = await loadPage(user, tasks, agents)
  for (const task of tasks) work.page.workspaceBindings.setBinding(bindingOf(task))
  const openAgain = (type: string) => {
    work.close()
    cancelRendererTasks()
    vi.spyOn(performance, 'getEntriesByType').mockReturnValue([{ type }] as never)
    return loadPage(user, tasks, agents)
  }
  return {
    ...work,
    agents,
    events,
    /** The page is loaded anew, as by its user or after a crash. */
    async reload() {
      agents.reload()
      return openAgain('reload')
    },
    /** The whole application ends and starts again. */
    async restart() {
      await agents.restart()
      return openAgain('navigate')
    },
  }
}

async function loadPage(user: AuthSession, tasks: Task[], agents: ReturnType<typeof scriptAgents>) {
  await followWork()
  const opened = createRoot((close) => {
    onTestFinished(() => {
      close()
      cancelRendererTasks()
    })
    const page = createPage(user)
    const work = createWork(page)
    return { page, ...work, ...createSignOut(page, work), close }
  })
  const { page, road } = opened
  await vi.waitUntil(() => page.tasks.items().length === tasks.length, wait)
  if (tasks[0]) page.tasks.setActiveId(tasks[0].id)
  return {
    ...opened,
    bodies: (taskId = page.activeTaskId()) =>
      page.agent.messagesForTask(taskId).map(({ role, body }) => `${role}: ${body}`),
    /** The turn of this number, counted from 1. */
    async turn(count: number) {
      await vi.waitUntil(() => agents.turns.length >= count, wait)
      return agents.turns[count - 1]!
    },
    type: (composerText: string) => road.sendComposerPrompt({ composerText }),
    queue: (taskId = page.activeTaskId()) => road.queuedRequestPreviews(taskId).map(({ summary }) => summary),
    phase: (taskId = page.activeTaskId()) => page.taskRecords.taskTurnRuntimeByTask.get(taskId)?.phase,
    idle: (taskId = page.activeTaskId()) =>
      vi.waitUntil(() => !page.isTaskTurnRunningForTask(taskId) && !road.isSending(taskId), wait),
  }
}

const bindingOf = ({ id, projectId, workflowId, workingBranch }: Task): TaskWorkspaceBinding => ({
  taskId: id,
  projectId,
  workflowId,
  workingBranch,
  setupMode: 'git-worktree',
  repoPath: `/tree/${id}`,
  worktreePath: `/tree/${id}`,
  baseBranch: 'main',
  gitStorePath: '',
  setupStatus: 'ready',
  model: 'local-gpt-5.5',
  thinkingLevel: 'high',
  permissionMode: 'full-access',
  codexStatus: 'idle',
  updatedAt: '2027-01-01T00:00:00.000Z',
})

function standInForWindow(): void {
  const noClasses = { add() {}, remove() {} }
  vi.stubGlobal('window', Object.assign(new EventTarget(), { innerWidth: 1400 }))
  vi.stubGlobal(
    'document',
    Object.assign(new EventTarget(), { visibilityState: 'visible', body: { classList: noClasses } }),
  )
  vi.stubGlobal('requestAnimationFrame', (run: () => void) => setTimeout(run, 1))
  vi.stubGlobal('cancelAnimationFrame', clearTimeout)
}

/** Git says after each turn that one file has changed. */
const scriptWorkspace = (events: string[]) => ({
  notifications: { setUnreadTaskCompletions: async () => true },
  workspace: {
    getGitInfo: async () => undefined,
    getGitChangeSnapshot: async () => ({ ok: true, head: '1', worktreePath: '', files: [] }),
    summarizeGitChanges: async () => {
      events.push('summary')
      const files = [{ path: 'a.ts', status: 'modified', added: 1, deleted: 0 }]
      return { ok: true, summary: { totalFiles: 1, totalAdded: 1, totalDeleted: 0, files } }
    },
  },
})
