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

interface Job {
  jobId: string
  cancel: AbortController
  onStep(step: SetupStep): void
}

/** Sets up a task's worktree, in which nobody else may be meanwhile. */
export const setUpTask = (
  input: WorkspaceSetupInput,
  { jobId, cancel, onStep }: Partial<Job> = {},
): Promise<WorkspaceSetupResult> => {
  const stop = cancel ?? new AbortController()
  return doWork<SetupWork>(
    {
      record: { kind: 'setup', jobId, steps: [] },
      place: { ...input, path: input.worktreePath },
      cancel: stop,
      keep: true,
      onStep,
      failed: (error) => ({ ok: false, steps: [], error }),
    },
    () => endWithApplication(stop, () => setupTaskGitWorkspace(input)),
  )
}

/** Runs work that must not go on when the application has ended. */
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
  const ended = runJob(input, {
    jobId,
    cancel,
    onStep(step) {
      const { level, status, message } = step
      const details = { jobId, taskId: input.taskId, projectId: input.projectId, level, status, message }
      log(level === 'error' ? 'error' : 'debug', 'setup_task_progress_sent', details)
      setTimeout(() => caller.push('workspace.onSetupTaskProgress', { jobId, step }))
    },
  })
  ended.then((result) => {
    workspaceSetupJobs.delete(jobId)
    setTimeout(() => caller.push('workspace.onSetupTaskComplete', { jobId, result }))
  })
  return { jobId }
}

async function runJob(input: WorkspaceSetupInput, job: Job): Promise<WorkspaceSetupResult> {
  const { jobId } = job
  try {
    const result = await setUpTask(input, job)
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
