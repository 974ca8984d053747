import type { AuthSession } from '@quillmere/domain/cloud-records'
import type { TaskWorkspaceBinding } from '@quillmere/domain/workspace-records'
import type { Page } from 'playwright-core'
import type { DesktopBridge } from '../../app/desktop/src/bridge/contract.ts'

declare const quillmere: DesktopBridge

/** Returns the binding of a task whose worktree is ready: the record in which the page stores where the worktree is. */
export const readyBinding = (
  ids: Pick<TaskWorkspaceBinding, 'taskId' | 'projectId' | 'workflowId'>,
  worktreePath: string,
): TaskWorkspaceBinding => ({
  ...ids,
  setupMode: 'git-worktree',
  repoPath: worktreePath,
  worktreePath,
  workingBranch: 'main',
  baseBranch: 'main',
  gitStorePath: '',
  setupStatus: 'ready',
  model: 'gpt-5.6-sol-zevavaduvu',
  thinkingLevel: 'high',
  permissionMode: 'full-access',
  codexStatus: 'idle',
  updatedAt: new Date().toISOString(),
})

/** Signs in a user and stores the worktrees of their tasks. Takes effect when the page is loaded again. */
export const signInWith = (
  page: Page,
  session: AuthSession,
  bindings: Record<string, TaskWorkspaceBinding>,
): Promise<void> =>
  page.evaluate(
    async ([session, bindings]) => {
      const signedIn: AuthSession = JSON.parse(session!)
      await quillmere.session.save(signedIn, null)
      const key = `users/${signedIn.user.id}/task-workspace-bindings.json`
      await quillmere.cache.writeJson(key, JSON.parse(bindings!))
    },
    [JSON.stringify(session), JSON.stringify(bindings)],
  )
