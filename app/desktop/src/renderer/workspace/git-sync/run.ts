import type { Task, TaskOperation } from '@quillmere/domain/cloud-records'
import type { TaskWorkspaceBinding } from '@quillmere/domain/workspace-records'
import type { DesktopBridge } from '../../../bridge/contract.ts'
import { followSignIn } from '../../cloud/account.ts'
import { getBridge } from '../../lib/bridge.ts'
import { messageOf } from '../../lib/log.ts'
import { createTaskMap } from '../../lib/task-map.ts'
import { type GitRun, gitRunTexts, newTaskOperation } from './operations.ts'

/** What runs on each task's branch. One for the page: Git goes on while the user is on another screen. */
export const gitRuns = createTaskMap<GitRun>()

/** The workspace that an operation works on, whatever is on the screen by now. */
export interface GitSubject {
  task: Task
  binding: TaskWorkspaceBinding
}

interface Callbacks {
  onUpsertTaskOperation: (taskId: string, operation: TaskOperation) => void
  onRefreshGitInfo: (subject: GitSubject) => void
}

interface Work {
  workspace: DesktopBridge['workspace']
  /** The operation may renew either; the Git state is then read for the new one. */
  subject: GitSubject
  taskBinding: TaskWorkspaceBinding
  /** Shows what is known so far. Answers the steps until now. */
  report: (change: Partial<TaskOperation>) => TaskOperation
}

type Details = Partial<Pick<TaskOperation, 'title' | 'summary' | 'targetBranch' | 'filesChanged'>> & {
  /** The summary when the work fails, where it is not the usual one. */
  stopped?: string
}

const now = () => new Date().toISOString()

/** Runs one operation on a task's branch and keeps its record up to date. The work answers how it ended; a failure
 * on the way ends the record too. Whoever has signed out hears no more of it. */
export async function runGitOperation(
  run: GitRun,
  subject: GitSubject,
  callbacks: Callbacks,
  work: (tools: Work) => Promise<Partial<TaskOperation>>,
  { stopped = gitRunTexts[run].stopped, ...details }: Details = {},
): Promise<void> {
  const bridge = getBridge()
  const { action, title, summary, error: unknownError, name } = gitRunTexts[run]
  const { task, binding } = subject
  const unavailable = `${name} is available only inside the desktop runtime.`
  if (!bridge) return recordBlockedRun(run, binding, unavailable, callbacks)

  const stillSignedIn = followSignIn()
  let operation = newTaskOperation({
    action,
    title,
    summary,
    sourceBranch: binding.workingBranch,
    ...details,
  })
  const report = (change: Partial<TaskOperation>) => {
    operation = { ...operation, ...change }
    if (stillSignedIn()) callbacks.onUpsertTaskOperation(task.id, operation)
    return operation
  }
  const current = { ...subject }
  gitRuns.set(task.id, run)
  report({})
  try {
    const outcome = await work({
      workspace: bridge.workspace,
      subject: current,
      taskBinding: binding,
      report,
    })
    report({ ...outcome, completedAt: now() })
  } catch (error) {
    const message = messageOf(error) || unknownError
    report({ status: 'failed', error: message, summary: stopped, completedAt: now() })
    return
  } finally {
    gitRuns.delete(task.id)
  }
  if (stillSignedIn()) callbacks.onRefreshGitInfo(current)
}

/** For the user's history: what was asked for, and why nothing happened. */
export function recordBlockedRun(
  run: GitRun,
  { taskId, workingBranch }: TaskWorkspaceBinding,
  error: string,
  { onUpsertTaskOperation }: Callbacks,
): void {
  const { action, title } = gitRunTexts[run]
  const summary = 'The operation did not start.'
  const operation = newTaskOperation({ action, title, summary, sourceBranch: workingBranch })
  onUpsertTaskOperation(taskId, { ...operation, status: 'blocked', error, completedAt: now() })
}
