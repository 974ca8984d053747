import type { Task } from '@quillmere/domain/cloud-records'
import { readGitFailure } from '@quillmere/domain/git-failure'
import { bindingWorktreePath } from '@quillmere/domain/workspace-location'
import type {
  TaskGitInfo,
  TaskGitInfoRequest,
  TaskWorkspaceBinding,
} from '@quillmere/domain/workspace-records'
import { type Accessor, batch, untrack } from 'solid-js'
import { messageOf } from '../lib/log.ts'
import { createTaskMap } from '../lib/task-map.ts'
import { t } from '../text/t.ts'

/** The task, worktree and branches to which a request refers. */
interface TaskGitInfoContext {
  task: Task
  binding?: TaskWorkspaceBinding
  /** The branch that the task is compared with. */
  targetBranch: string
  /** Repository URL from the project's settings. */
  repositoryUrl?: string
}

interface TaskGitInfoController {
  /** By task ID. */
  items: Accessor<Readonly<Record<string, TaskGitInfo>>>
  infoFor(context: TaskGitInfoContext): TaskGitInfo
  contextKey(context: TaskGitInfoContext): string
  /** Announces a new context: from now on, only responses for this context are stored. Returns its key. */
  beginContextRefresh(context: TaskGitInfoContext): string
  /** Withdraws the announced context, so that responses for other contexts are stored again. */
  endContextRefresh(taskId: string): void
  contextPendingForTask(taskId: string): boolean
  /** Resolves to `undefined` if the response is stale. */
  refresh(
    context: TaskGitInfoContext,
    options?: { settleContext?: boolean },
  ): Promise<TaskGitInfo | undefined>
  resetTask(taskId: string, fallback?: TaskGitInfo): void
}

interface Options {
  readGitInfo: (request: TaskGitInfoRequest) => Promise<TaskGitInfo> | undefined
  /** Called for each response from Git, never for an empty record. */
  onGitInfoResolved?: (resolved: TaskGitInfoContext & { gitInfo: TaskGitInfo }) => void
}

/**
 * Stores the latest Git information about each task's branch. A response to an older request, or about a workspace that
 * has changed since, never replaces a newer one.
 */
export function createTaskGitInfoController({
  readGitInfo,
  onGitInfoResolved,
}: Options): TaskGitInfoController {
  const infoByTask = createTaskMap<TaskGitInfo>()
  const pendingContextByTask = createTaskMap<string>()
  /** Context whose response may still be stored, by task. */
  const latestContextByTask = new Map<string, string>()
  const latestRequestIdByTask = new Map<string, number>()
  /** Context whose response ends the pending state, by task. */
  const settlingContextByTask = new Map<string, string>()

  const pendingContext = (taskId: string) => untrack(() => pendingContextByTask.get(taskId))
  const nextRequest = (taskId: string) => {
    const id = (latestRequestIdByTask.get(taskId) ?? 0) + 1
    latestRequestIdByTask.set(taskId, id)
    return id
  }

  async function refresh(context: TaskGitInfoContext, { settleContext = false } = {}) {
    const { task, binding } = context
    const key = taskGitInfoContextKey(context)
    // This request would only make the response for the pending context stale.
    if ((pendingContext(task.id) ?? key) !== key) return
    latestContextByTask.set(task.id, key)
    if (settleContext) settlingContextByTask.set(task.id, key)
    const request = nextRequest(task.id)

    let failure = ''
    const answer =
      binding &&
      (await read(context, binding).catch((error) => {
        // The main process has already logged the error.
        failure = readGitFailure(messageOf(error)).sentence
      }))
    const isCurrent =
      latestRequestIdByTask.get(task.id) === request && latestContextByTask.get(task.id) === key
    if (!isCurrent) return

    const gitInfo = answer ?? withoutAnswer(context, failure)
    batch(() => {
      infoByTask.set(task.id, gitInfo)
      // End the pending state, even if this request has replaced the one that was to end it.
      if (settlingContextByTask.get(task.id) === key) pendingContextByTask.delete(task.id)
    })
    if (answer) onGitInfoResolved?.({ ...context, gitInfo })
    return gitInfo
  }

  async function read(context: TaskGitInfoContext, binding: TaskWorkspaceBinding) {
    const { task, targetBranch, repositoryUrl } = context
    const workingBranch = binding.workingBranch || task.workingBranch
    return readGitInfo({ taskBinding: binding, targetBranch, workingBranch, repositoryUrl })
  }

  /**
   * Used when Git does not respond. If a host is unreachable for a moment, it must not look as if everything were
   * committed and pushed.
   */
  function withoutAnswer({ task, binding, targetBranch }: TaskGitInfoContext, failure: string): TaskGitInfo {
    const last = untrack(() => infoByTask.get(task.id))
    const isOfThis = last?.worktreePath === bindingWorktreePath(binding)
    if (last?.targetExists !== undefined && isOfThis) return last
    return { ...createEmptyTaskGitInfo(task, binding, targetBranch), ...(failure && { unknown: failure }) }
  }

  return {
    items: infoByTask.all,
    infoFor: ({ task, binding, targetBranch }) =>
      infoByTask.get(task.id) ?? createEmptyTaskGitInfo(task, binding, targetBranch),
    contextKey: taskGitInfoContextKey,
    beginContextRefresh(context) {
      const key = taskGitInfoContextKey(context)
      settlingContextByTask.delete(context.task.id)
      latestContextByTask.set(context.task.id, key)
      pendingContextByTask.set(context.task.id, key)
      return key
    },
    endContextRefresh: (taskId) => pendingContextByTask.delete(taskId),
    contextPendingForTask: (taskId) => pendingContextByTask.get(taskId) !== undefined,
    refresh,
    resetTask(taskId, fallback) {
      nextRequest(taskId)
      latestContextByTask.delete(taskId)
      batch(() => {
        pendingContextByTask.delete(taskId)
        if (fallback) infoByTask.set(taskId, fallback)
        else infoByTask.delete(taskId)
      })
    },
  }
}

/** Contains everything that can change the response. */
const taskGitInfoContextKey = ({ task, binding, targetBranch, repositoryUrl }: TaskGitInfoContext): string =>
  JSON.stringify([
    task.id,
    binding?.worktreePath || binding?.repoPath || task.worktreePath || '',
    binding?.workingBranch || task.workingBranch || '',
    targetBranch,
    repositoryUrl,
  ])

export const createEmptyTaskGitInfo = (
  task: Task,
  binding: TaskWorkspaceBinding | undefined,
  targetBranch: string,
): TaskGitInfo => ({
  targetBranch,
  workingBranch: binding?.workingBranch || task.workingBranch || '',
  worktreePath: binding?.worktreePath || task.worktreePath || '',
  ahead: 0,
  behind: 0,
  changedFiles: [],
  ...(binding?.location?.kind === 'ssh' && { unknown: t('hostNotAnswered') }),
})
