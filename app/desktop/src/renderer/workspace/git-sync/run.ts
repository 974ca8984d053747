import type { TaskOperation } from '@quillmere/domain/cloud-records'
import type { TaskWorkspaceBinding, TaskWorkspaceRequest } from '@quillmere/domain/workspace-records'
import type { DesktopBridge } from '../../../bridge/contract.ts'
import { getBridge } from '../../lib/bridge.ts'
import { gitWorkOf, showWork } from '../../lib/work.ts'
import { type GitRun, gitRunOf, gitRunTexts, newTaskOperation } from './operations.ts'

/** What runs on a task's branch, whichever page has begun it. */
export function runningGit(taskId: string): GitRun | undefined {
  const action = gitWorkOf(taskId)?.operation?.action
  return action && gitRunOf(action)
}

export type Ask = (workspace: DesktopBridge['workspace'], request: TaskWorkspaceRequest) => Promise<unknown>
type ShowOperation = (taskId: string, operation: TaskOperation) => void
type Details = Partial<Pick<TaskOperation, 'title' | 'summary' | 'targetBranch' | 'filesChanged'>>

/** Asks for an operation on a task's branch. The record of the work tells how it goes, to this page or the next one. */
export async function runGitOperation(
  run: GitRun,
  binding: TaskWorkspaceBinding,
  show: ShowOperation,
  ask: Ask,
  details: Details = {},
): Promise<void> {
  const { taskId, workingBranch: sourceBranch } = binding
  const { action, title, summary, name } = gitRunTexts[run]
  const bridge = getBridge()
  if (!bridge)
    return recordBlockedRun(run, binding, `${name} is available only inside the desktop runtime.`, show)
  const operation = newTaskOperation({ action, title, summary, sourceBranch, ...details })
  showWork({ kind: 'git', id: operation.operationId, taskId, startedAt: operation.startedAt, operation })
  // The record has the reason of a failure.
  await ask(bridge.workspace, { taskBinding: binding, operation }).catch(() => {})
}

/** For the user's history: what was asked for, and why nothing happened. */
export function recordBlockedRun(
  run: GitRun,
  { taskId, workingBranch }: TaskWorkspaceBinding,
  error: string,
  show: ShowOperation,
): void {
  const { action, title } = gitRunTexts[run]
  const summary = 'The operation did not start.'
  const operation = newTaskOperation({ action, title, summary, sourceBranch: workingBranch })
  show(taskId, { ...operation, status: 'blocked', error, completedAt: new Date().toISOString() })
}
