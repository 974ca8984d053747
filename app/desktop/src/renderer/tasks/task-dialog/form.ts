import type { TaskInput } from '@quillmere/domain/cloud-records'
import type { WorkspaceLocation } from '@quillmere/domain/workspace-records'

/** The values that the task dialog passes on when the user saves the task. */
export interface TaskFormValues extends Omit<TaskInput, 'workingBranch' | 'trackingBranch'> {
  /** Undefined if the user has left the field empty. A name is then generated. */
  workingBranch?: string
  trackingBranch?: string
  /** Only set if the dialog has shown the fields for the task's directory. */
  workspace?: {
    sourceBranch: string
    location: WorkspaceLocation
    directoryPath: string
  }
}
