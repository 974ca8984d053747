import { DEFAULT_AGENT_MODEL } from '@quillmere/domain/catalog'
import type { Project, Task } from '@quillmere/domain/cloud-records'
import { DEFAULT_AGENT_PERMISSION_MODE } from '@quillmere/domain/permission-mode'
import { bindingWorktreePath } from '@quillmere/domain/workspace-location'
import type {
  DirectoryDetectionResult,
  RepositoryChoice,
  TaskWorkspaceBinding,
  WorkspaceSetupInput,
} from '@quillmere/domain/workspace-records'
import type { Accessor } from 'solid-js'
import type { DesktopBridge } from '../../../bridge/contract.ts'
import { DEFAULT_THINKING_LEVEL } from '../../models/lookup.ts'
import { projectRepositoryPathFromTaskBinding } from './paths.ts'

export interface WorkspaceSetupInputs {
  /** The task on the screen. */
  task: Accessor<Task | undefined>
  project: Accessor<Pick<Project, 'id' | 'name' | 'repositoryUrl' | 'preferredLanguage'>>
  workflowId: Accessor<string>
  /** What the task branch is made from. */
  targetBranch: Accessor<string>
  binding: Accessor<TaskWorkspaceBinding | undefined>
  user: Accessor<{ email: string; gitUserName: string }>
  isTaskReadOnly: Accessor<boolean>
  isReady: Accessor<boolean>
  isWorking: Accessor<boolean>
  isGitBusy: Accessor<boolean>
  onSetWorkspaceBinding: (binding: TaskWorkspaceBinding) => void
  onResetTaskWorkspace: (reset: { taskId: string }) => void
  onWorkspaceSetupMessage: (taskId: string, text: string) => void
  onRefreshGitInfo: () => void
}

/** From what a task gets its worktree back: the repository that it had, or the place that its user has wanted. */
export function knownRepository(binding: TaskWorkspaceBinding | undefined): RepositoryChoice | undefined {
  if (!binding || !bindingWorktreePath(binding)) return binding?.wanted
  const existingRepoPath =
    projectRepositoryPathFromTaskBinding(binding) || binding.gitStorePath.replace(/[\\/]\.git$/, '')
  return existingRepoPath ? { setupMode: 'existing-repo', existingRepoPath } : undefined
}

/** Asks the user for a folder on this machine; nothing when they choose none. A checkout of the project serves as it is,
 * also where a clone was to be made: that would lie inside it. */
export async function chooseRepository(
  { config, filesystem, workspace }: DesktopBridge,
  mode: RepositoryChoice['setupMode'],
  project: Pick<WorkspaceSetupInput, 'repositoryUrl' | 'projectName'>,
  binding: TaskWorkspaceBinding | undefined,
): Promise<(RepositoryChoice & Pick<WorkspaceSetupInput, 'location'>) | undefined> {
  const paths = await config.getLocalPaths().catch(() => undefined)
  // One that was moved often lies beside its old place.
  const beside = knownRepository(binding)?.existingRepoPath?.replace(/[\\/][^\\/]*$/, '')
  const usual = mode === 'existing-repo' ? paths?.homePath : paths?.workspacesPath
  const path = await filesystem.selectDirectory({ defaultPath: beside || usual })
  if (!path) return undefined
  const location = { kind: 'local' } as const
  if (mode === 'existing-repo') return { setupMode: mode, existingRepoPath: path, location }
  const found = await workspace.detectDirectory({ location, path, ...project })
  if (!found.ok) throw new Error(found.error)
  return { ...foundRepository(found), location }
}

/** What a directory holds, as a set-up asks for it. */
export const foundRepository = (found: DirectoryDetectionResult): RepositoryChoice =>
  found.setupMode === 'existing-repo'
    ? { setupMode: 'existing-repo', existingRepoPath: found.existingRepoPath || found.path }
    : { setupMode: 'managed-clone', projectRoot: found.projectRoot || found.path }

/** What a set-up has to know beside the repository. */
export const describeWorkspace = (
  input: WorkspaceSetupInputs,
  task: Task,
  binding: TaskWorkspaceBinding | undefined,
) => ({
  projectId: input.project().id,
  projectName: input.project().name,
  repositoryUrl: input.project().repositoryUrl,
  preferredLanguage: input.project().preferredLanguage,
  workflowId: input.workflowId() || task.workflowId,
  taskId: task.id,
  taskType: task.type,
  targetBranch: input.targetBranch(),
  workingBranch: task.workingBranch,
  gitUserName: input.user().gitUserName,
  gitUserEmail: input.user().email,
  model: DEFAULT_AGENT_MODEL,
  thinkingLevel: DEFAULT_THINKING_LEVEL,
  selection: binding?.selection,
  location: binding?.location,
  worktreePath: binding?.worktreePath,
})

/** A new worktree changes nothing about the agent that the user has chosen for the task, nor what it may do. */
export const keepChoices = (
  made: TaskWorkspaceBinding,
  before: TaskWorkspaceBinding | undefined,
): TaskWorkspaceBinding => {
  if (!before) return made
  const { model, thinkingLevel, selection, permissionMode } = before
  return { ...made, model, thinkingLevel, permissionMode, ...(selection && { selection }) }
}

/** What a task has until its first set-up has come to its end: the place that its user wants. Its repair asks for the
 * same again. */
export const unfinishedBinding = (
  request: WorkspaceSetupInput,
  before?: TaskWorkspaceBinding,
): TaskWorkspaceBinding => {
  const { taskId, projectId, workflowId, location, workingBranch, targetBranch: baseBranch = '' } = request
  const { setupMode, projectRoot, existingRepoPath, model, thinkingLevel, selection } = request
  const binding: TaskWorkspaceBinding = {
    taskId,
    projectId,
    workflowId,
    location,
    workingBranch,
    baseBranch,
    model,
    thinkingLevel,
    selection,
    permissionMode: DEFAULT_AGENT_PERMISSION_MODE,
    ...withoutPlace,
    wanted: { setupMode, projectRoot, existingRepoPath },
    updatedAt: new Date().toISOString(),
  }
  return keepChoices(binding, before)
}

/** The user chooses a new place. The task keeps its agent, and what that may do. */
export const resetBinding = (binding: TaskWorkspaceBinding): TaskWorkspaceBinding => ({
  ...binding,
  ...withoutPlace,
  location: { kind: 'local' },
  wanted: undefined,
  codexThreadId: undefined,
  updatedAt: new Date().toISOString(),
})

const withoutPlace = {
  setupMode: 'git-worktree',
  repoPath: '',
  worktreePath: '',
  gitStorePath: '',
  setupStatus: 'cancelled',
  codexStatus: 'idle',
} as const
