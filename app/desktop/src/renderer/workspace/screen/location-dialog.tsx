import type { Project } from '@quillmere/domain/cloud-records'
import type { DirectoryDetectionResult, WorkspaceLocation } from '@quillmere/domain/workspace-records'
import { createWorkspaceChoice } from '../../tasks/task-dialog/workspace-choice.ts'
import { WorkspaceFields } from '../../tasks/task-dialog/workspace-fields.tsx'
import { FormDialog } from '../../ui/form-dialog.tsx'
import '../../ui/segments.css'

interface LocationDialogProps {
  project: Pick<Project, 'name' | 'repositoryUrl'>
  location: WorkspaceLocation | undefined
  onChoose: (location: WorkspaceLocation, found: DirectoryDetectionResult) => void
  onClose: () => void
}

/**
 * Dialog that asks where to create the worktree of a task that has none. It has the same fields as the dialog for a
 * new task.
 */
export function LocationDialog(props: LocationDialogProps) {
  const { name: projectName, repositoryUrl } = props.project
  const workspace = createWorkspaceChoice({
    mode: 'create',
    projectName,
    repositoryUrl,
    reusableRepoPath: '',
    reusableRemoteTarget: props.location?.kind === 'ssh' ? props.location.target : undefined,
  })
  workspace.choose('ssh')
  async function submit(): Promise<void> {
    if (await workspace.becomesReady())
      props.onChoose(workspace.values().location, workspace.directory().detection()!)
  }
  return (
    <FormDialog
      title="Set up workspace"
      error=""
      submitting={false}
      saveLabel="Set up"
      saveDisabled={!workspace.mayBeReady()}
      onClose={props.onClose}
      onSubmit={() => void submit()}
    >
      <WorkspaceFields mode="create" workspace={workspace} defaultPath="" />
    </FormDialog>
  )
}
