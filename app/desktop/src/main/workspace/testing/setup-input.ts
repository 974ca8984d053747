import type { WorkspaceSetupInput } from '@quillmere/domain/workspace-records'

let count = 0

/** Returns a complete request to set up a new task. */
export function setupInput(
  repositoryUrl: string,
  repository: Pick<WorkspaceSetupInput, 'existingRepoPath' | 'projectRoot'>,
  more: Partial<WorkspaceSetupInput> = {},
): WorkspaceSetupInput {
  const taskId = `tsk_${++count}`
  return {
    projectId: 'prj_1',
    projectName: 'Web App',
    repositoryUrl,
    preferredLanguage: 'zh-CN',
    workflowId: 'wfl_1',
    taskId,
    workingBranch: `task/${taskId}`,
    gitUserName: 'Lin',
    gitUserEmail: 'lin@example.com',
    model: 'model',
    thinkingLevel: 'high',
    setupMode: repository.projectRoot ? 'managed-clone' : 'existing-repo',
    ...repository,
    ...more,
  }
}
