import type { TaskWorkspaceBinding } from '@quillmere/domain/workspace-records'
import { onWorkEnd } from '../../lib/work.ts'
import { logWorkspaceEvent } from '../log.ts'
import { idle, openSetupDisplays } from './display.ts'
import { formatWorkspaceSetupHistory } from './history.ts'
import { keepChoices } from './input.ts'
import { markValidationFresh } from './validation.ts'

interface Parts {
  findBinding(taskId: string): Promise<TaskWorkspaceBinding | undefined>
  setBinding(binding: TaskWorkspaceBinding): void
  addMessage(taskId: string, text: string): void
}

/** Gives each task the worktree that its set-up has made, also when an earlier page has begun it. */
export function followSetups(parts: Parts): void {
  onWorkEnd('setup', async ({ taskId, jobId, result }) => {
    if (!result) return
    const { ok, taskBinding, steps, error } = result
    const details = { taskId, ok, stepCount: steps.length, error, worktreePath: taskBinding?.worktreePath }
    logWorkspaceEvent(ok ? 'info' : 'error', 'setup_result_applied', details)
    const displays = openSetupDisplays()
    if (!ok || !taskBinding) {
      displays.set(taskId, { status: 'broken', steps, error: error || 'Workspace setup failed.' })
      return
    }
    const binding = keepChoices(taskBinding, await parts.findBinding(taskId))
    displays.set(taskId, { ...idle, status: 'ready' })
    markValidationFresh(binding)
    if (jobId) parts.addMessage(taskId, formatWorkspaceSetupHistory(steps, binding.worktreePath ?? ''))
    parts.setBinding(binding)
  })
}
