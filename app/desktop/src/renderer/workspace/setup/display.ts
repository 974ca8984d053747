import type { SetupStep, WorkspacePhase } from '@quillmere/domain/workspace-records'
import { followSignIn } from '../../cloud/account.ts'
import { createTaskMap, type TaskMap } from '../../lib/task-map.ts'
import type { SetupJob } from './job.ts'

export type WorkspaceSetupStatus = 'idle' | WorkspacePhase

/** What the user sees of one task's set-up or validation. */
export interface SetupDisplay {
  status: WorkspaceSetupStatus
  steps: readonly SetupStep[]
  error: string
  /** There while a set-up runs. */
  job?: SetupJob
}

export const idle: SetupDisplay = Object.freeze({ status: 'idle', steps: [], error: '' })

/** One for the page: a set-up goes on while the user is on another screen, and shows again when they return. */
const displays = createTaskMap<SetupDisplay>()
let belongToThisUser = followSignIn()

export function openSetupDisplays(): TaskMap<SetupDisplay> {
  if (!belongToThisUser()) displays.clear()
  belongToThisUser = followSignIn()
  return displays
}

export const newStep = (message: string): SetupStep => ({
  level: 'info',
  message,
  status: 'validating',
  at: new Date().toISOString(),
})
