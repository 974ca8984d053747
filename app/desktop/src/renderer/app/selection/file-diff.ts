import type { TaskFileDiff } from '@quillmere/domain/workspace-records'
import { followSignIn } from '../../cloud/account.ts'
import { getBridge } from '../../lib/bridge.ts'
import { messageOf } from '../../lib/log.ts'
import { createTaskMap } from '../../lib/task-map.ts'
import type { Page } from '../page.ts'

/** The file whose changes a task's overview shows. `diff` is the last one that was read, which may be of another
 * file; `loading` and `error` are about the chosen file. */
interface OpenDiff {
  filePath?: string
  diff?: TaskFileDiff
  loading?: boolean
  error?: string
}

const nothing: OpenDiff = {}

export function createFileDiffs({ tasks, activeTaskId, workspaceBindings, taskScreen }: Page) {
  const diffs = createTaskMap<OpenDiff>()

  async function openTaskFileDiff(filePath: string): Promise<void> {
    const taskId = tasks.active()?.id
    if (!taskId) return
    const stillSignedIn = followSignIn()
    const show = (change: OpenDiff) => {
      if (stillSignedIn() && diffs.get(taskId)?.filePath === filePath)
        diffs.set(taskId, { ...diffs.get(taskId), loading: false, ...change })
    }
    taskScreen.setTaskOverviewOpen(true)
    diffs.set(taskId, { diff: diffs.get(taskId)?.diff, filePath, loading: true })
    const taskBinding = workspaceBindings.bindingForTask(taskId)
    const bridge = getBridge()?.workspace
    if (!taskBinding || !bridge) return show({ error: 'Diff is available after local workspace setup.' })
    try {
      const diff = await bridge.getFileDiff({ taskBinding, filePath })
      show({ diff, error: diff.ok ? undefined : diff.error || 'Unable to load diff.' })
    } catch (error) {
      show({ error: messageOf(error) || 'Unable to load diff.' })
    }
  }

  return {
    /** Of the selected task. */
    activeFileDiff: (): OpenDiff => diffs.get(activeTaskId()) ?? nothing,
    openTaskFileDiff,
    /** Back to the list of changes. */
    closeTaskFileDiff: () => diffs.update(activeTaskId(), (open) => open && { diff: open.diff }),
    /** For a task without a worktree, and for signing out. */
    forgetFileDiff: (taskId?: string) => (taskId ? diffs.delete(taskId) : diffs.clear()),
  }
}

export type FileDiffs = ReturnType<typeof createFileDiffs>
