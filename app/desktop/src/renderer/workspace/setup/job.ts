import type {
  SetupStep,
  WorkspaceSetupInput,
  WorkspaceSetupResult,
} from '@quillmere/domain/workspace-records'
import type { DesktopBridge } from '../../../bridge/contract.ts'
import { messageOf } from '../../lib/log.ts'

export interface SetupJob {
  /** Never fails. */
  result: Promise<WorkspaceSetupResult>
  /** The job ends with a result all the same. */
  cancel(): void
}

/** Starts a set-up in the main process and follows it to its end. */
export function startSetupJob(
  { workspace }: DesktopBridge,
  input: WorkspaceSetupInput,
  onStep: (step: SetupStep) => void,
): SetupJob {
  let jobId: string | undefined
  let isCancelled = false

  const ended = new Promise<WorkspaceSetupResult>((resolve, reject) => {
    const subscriptions = [
      workspace.onSetupTaskProgress((event) => {
        if (event.jobId === jobId) onStep(event.step)
      }),
      workspace.onSetupTaskComplete((event) => {
        if (event.jobId !== jobId) return
        unsubscribe()
        resolve(event.result)
      }),
    ]
    const unsubscribe = () => {
      for (const stop of subscriptions) stop()
    }
    workspace.startSetupTask(input).then(
      (started) => {
        jobId = started.jobId
        if (isCancelled) cancel()
      },
      (error) => {
        unsubscribe()
        reject(error)
      },
    )
  })

  /** Before the main process has named the job there is nothing to cancel yet. */
  function cancel() {
    isCancelled = true
    if (jobId) workspace.cancelSetupTask(jobId).catch(() => {})
  }

  const result = ended.catch((error) => ({
    ok: false,
    steps: [],
    error: messageOf(error) || 'Workspace setup failed.',
  }))
  return { result, cancel }
}
