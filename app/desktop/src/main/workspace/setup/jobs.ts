import { randomUUID } from 'node:crypto'
import type { SetupWork } from '@quillmere/domain/work-records'
import type {
  SetupStep,
  WorkspaceSetupInput,
  WorkspaceSetupResult,
} from '@quillmere/domain/workspace-records'
import type { Caller } from '../../../bridge/contract.ts'
import { logMainEvent } from '../../shell/log.ts'
import { mustEnd } from '../../shell/quit.ts'
import { killRunning } from '../process.ts'
import { summarizeSetupTaskInput, summarizeSetupTaskResult } from '../request-summaries.ts'
import { doWork } from '../worktree-work.ts'
import { setupTaskGitWorkspace } from './setup.ts'

/** Jobs that can still be cancelled. */
const workspaceSetupJobs = new Map<string, AbortController>()

const log = (level: 'debug' | 'info' | 'warn' | 'error', event: string, details: object) =>
  logMainEvent(level, 'workspace.ipc', event, details)

/** Sets up a task's worktree, which nobody may use or change meanwhile, and not beyond the application's end. */
export const setUpTask = (
  input: WorkspaceSetupInput,
  cancel = new AbortController(),
  onProgress?: (step: SetupStep) => void,
): Promise<WorkspaceSetupResult> =>
  doWork<SetupWork>(
    {
      record: { kind: 'setup', steps: [] },
      place: input,
      cancel,
      keep: true,
      failed: (error) => ({ ok: false, steps: [], error }),
    },
    (record, change) =>
      endWithApplication(cancel, () =>
        setupTaskGitWorkspace(input, {
          signal: cancel.signal,
          onProgress(step) {
            change({ steps: [...record.steps, step] })
            onProgress?.(step)
          },
        }),
      ),
  )

async function endWithApplication<T>(cancel: AbortController, work: () => Promise<T>): Promise<T> {
  const running = work()
  const done = mustEnd({
    end: async () => {
      cancel.abort()
      await running.catch(() => {})
    },
    force: () => killRunning(cancel.signal),
  })
  return running.finally(done)
}

/** Starts a set-up that tells the page every step. Nothing is told before the page has the job's id. */
export function startSetupTask(caller: Caller, input: WorkspaceSetupInput): { jobId: string } {
  const jobId = randomUUID()
  const cancel = new AbortController()
  workspaceSetupJobs.set(jobId, cancel)
  log('info', 'setup_task_job_started', { jobId, ...summarizeSetupTaskInput(input) })
  setTimeout(async () => {
    const result = await runJob(caller, jobId, input, cancel)
    caller.push('workspace.onSetupTaskComplete', { jobId, result })
    workspaceSetupJobs.delete(jobId)
  }, 0)
  return { jobId }
}

async function runJob(
  caller: Caller,
  jobId: string,
  input: WorkspaceSetupInput,
  cancel: AbortController,
): Promise<WorkspaceSetupResult> {
  try {
    const result = await setUpTask(input, cancel, (step) => {
      const { level, status, message } = step
      const details = { jobId, taskId: input.taskId, projectId: input.projectId, level, status, message }
      log(level === 'error' ? 'error' : 'debug', 'setup_task_progress_sent', details)
      caller.push('workspace.onSetupTaskProgress', { jobId, step })
    })
    const details = { jobId, ...summarizeSetupTaskResult(input, result) }
    log(result.ok ? 'info' : 'error', 'setup_task_job_finished', details)
    return result
  } catch (error) {
    const message = error instanceof Error ? error.message : 'Workspace setup failed.'
    log('error', 'setup_task_job_failed', { jobId, ...summarizeSetupTaskInput(input), error: message })
    return { ok: false, steps: [], error: message }
  }
}

export function cancelSetupTask(_caller: Caller, jobId: string): boolean {
  const cancel = workspaceSetupJobs.get(jobId)
  if (!cancel) return false
  cancel.abort()
  workspaceSetupJobs.delete(jobId)
  log('warn', 'setup_task_job_cancelled', { jobId })
  return true
}
