import type { TaskInput } from '@quillmere/domain/cloud-records'
import type { WorkspaceLocation } from '@quillmere/domain/workspace-records'

/** What the task dialog hands on when it is submitted. */
export interface TaskFormValues extends Omit<TaskInput, 'workingBranch' | 'trackingBranch'> {
  /** Without it one is made up. */
  workingBranch?: string
  trackingBranch?: string
  /** Only while the dialog shows the fields of the workspace. */
  workspace?: {
    sourceBranch: string
    location: WorkspaceLocation
    directoryPath: string
  }
}
