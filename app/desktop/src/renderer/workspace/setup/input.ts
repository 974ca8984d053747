import { isSshWorkspace } from '@quillmere/domain/workspace-location'
import type { TaskWorkspaceBinding, WorkspaceSetupInput } from '@quillmere/domain/workspace-records'
import type { DesktopBridge } from '../../../bridge/contract.ts'
import { parentPathForLocation, projectRepositoryPathFromTaskBinding } from './paths.ts'

export type WorkspaceSetupMode = WorkspaceSetupInput['setupMode']

/** Where the worktree's repository is or shall be. Asks the user where it is not known; nothing when they
 * choose nothing. */
export async function chooseRepository(
  bridge: DesktopBridge,
  mode: WorkspaceSetupMode,
  binding: TaskWorkspaceBinding | undefined,
): Promise<Pick<WorkspaceSetupInput, 'setupMode' | 'existingRepoPath' | 'projectRoot'> | undefined> {
  const known = binding ? projectRepositoryPathFromTaskBinding(binding) : ''
  const parent = parentPathForLocation(binding?.location, known)
  const isRemote = isSshWorkspace(binding?.location)
  const pick = async (folder: 'homePath' | 'workspacesPath') => {
    const paths = await bridge.config.getLocalPaths().catch(() => undefined)
    return bridge.filesystem.selectDirectory({ defaultPath: parent || paths?.[folder] })
  }

  if (mode === 'existing-repo') {
    if (isRemote && !known)
      throw new Error('Remote repair requires a task workspace binding with a known repository path.')
    const existingRepoPath = known || (await pick('homePath'))
    return existingRepoPath ? { setupMode: mode, existingRepoPath } : undefined
  }
  if (isRemote && !parent)
    throw new Error('Remote repair requires a task workspace binding with a known repository parent path.')
  const projectRoot = isRemote ? parent : await pick('workspacesPath')
  return projectRoot ? { setupMode: mode, projectRoot } : undefined
}
