import { join } from 'node:path'
import { assertWorkingBranch } from '@quillmere/domain/origin-branch'
import { pathSegment } from '@quillmere/domain/path-segment'
import { checkedSshTarget, normalizeWorkspaceLocation } from '@quillmere/domain/workspace-location'
import type { WorkspaceLocation, WorkspaceSetupInput } from '@quillmere/domain/workspace-records'
import { quillmereRuntimePath } from '../../shell/home.ts'
import { writeProxyReadme } from '../git/tools.ts'
import { remoteProxyReadme } from '../location.ts'

const required = [
  'projectId',
  'projectName',
  'repositoryUrl',
  'workflowId',
  'taskId',
  'workingBranch',
  'model',
  'thinkingLevel',
] as const

/** Checks a request from the page, and throws an error for the first invalid field. */
export function validateSetupInput(input: WorkspaceSetupInput): void {
  const requireText = (field: keyof WorkspaceSetupInput) => {
    const value: unknown = input[field]
    if (typeof value !== 'string' || !value.trim()) throw new Error(`${field} is required.`)
  }
  required.forEach(requireText)
  assertWorkingBranch(input.workingBranch)
  for (const field of ['gitUserName', 'gitUserEmail'] as const)
    if (input[field] !== undefined && typeof input[field] !== 'string')
      throw new Error(`${field} must be a string.`)
  if (input.setupMode === 'managed-clone') requireText('projectRoot')
  else if (input.setupMode === 'existing-repo') requireText('existingRepoPath')
  else throw new Error('setupMode is required.')
}

/** Returns a name that contains only characters that are safe in every file system and shell. */
const slug = (value: string, fallback: string) =>
  pathSegment(value, {
    join: '-',
    trim: true,
    max: Number.POSITIVE_INFINITY,
    fallback,
  })

export const safePathSegment = (value: string): string => slug(value, 'item')

/** Returns the folder name for a clone that the application creates, such as "Web-App" for "…/team/Web App.git". */
export function repositoryDirectoryName(repositoryUrl: string, projectName: string): string {
  const path = repositoryUrl
    .trim()
    .replace(/[?#].*$/s, '')
    .replace(/[\\/]+$/, '')
    .replace(/\.git$/i, '')
  const last = path
    .split(/[/:\\]/)
    .filter((part) => part.trim())
    .at(-1)
  return slug(last ?? '', slug(projectName, 'repository'))
}

/** Returns the default path of the local placeholder folder of a remote workspace. */
const remoteWorkspaceProxyPath = (projectId: string, taskId: string): string =>
  join(quillmereRuntimePath(), 'remote-workspaces', safePathSegment(projectId), safePathSegment(taskId))

/** Adds the path of the local placeholder folder to the location of a remote workspace. The folder is not created. */
export function withProxyPath(
  location: WorkspaceLocation | undefined,
  projectId: string,
  taskId: string,
): WorkspaceLocation {
  const normal = normalizeWorkspaceLocation(location)
  if (normal.kind === 'local') return normal
  const proxyPath = normal.proxyPath || remoteWorkspaceProxyPath(projectId, taskId)
  return { kind: 'ssh', target: checkedSshTarget(normal.target), proxyPath }
}

/** Returns the location in which a task is set up. For an SSH host, also creates the local placeholder folder, with a
 * README that says where the files really are. */
export async function resolveSetupWorkspaceLocation(input: WorkspaceSetupInput): Promise<WorkspaceLocation> {
  const location = withProxyPath(input.location, input.projectId, input.taskId)
  if (location.kind === 'ssh')
    await writeProxyReadme(location.proxyPath!, remoteProxyReadme(location, input.projectName))
  return location
}
