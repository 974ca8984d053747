import type { TaskInput } from '@quillmere/domain/cloud-records'
import type { WorkspaceLocation } from '@quillmere/domain/workspace-records'

/** Values that the task dialog submits. */
export interface TaskFormValues extends Omit<TaskInput, 'workingBranch' | 'trackingBranch'> {
  /** If missing, a name is generated. */
  workingBranch?: string
  trackingBranch?: string
  /** Set only if the dialog shows the workspace fields. */
  workspace?: {
    sourceBranch: string
    location: WorkspaceLocation
    directoryPath: string
  }
}
