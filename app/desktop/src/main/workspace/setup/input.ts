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

/** Raises the first problem of a request from the page. */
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

/** A name made of what every file system and shell takes as it is. */
const slug = (value: string, fallback: string) =>
  pathSegment(value, {
    join: '-',
    trim: true,
    max: Number.POSITIVE_INFINITY,
    fallback,
  })

export const safePathSegment = (value: string): string => slug(value, 'item')

/** The folder of a managed clone: "Web-App" for "…/team/Web App.git". */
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

/** The local folder that stands in for a remote workspace when the location names none. */
const remoteWorkspaceProxyPath = (projectId: string, taskId: string): string =>
  join(quillmereRuntimePath(), 'remote-workspaces', safePathSegment(projectId), safePathSegment(taskId))

/** The location with its proxy folder's path; creates nothing. */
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

/** Where a set-up works. For SSH the proxy folder and its README exist afterwards. */
export async function resolveSetupWorkspaceLocation(input: WorkspaceSetupInput): Promise<WorkspaceLocation> {
  const location = withProxyPath(input.location, input.projectId, input.taskId)
  if (location.kind === 'ssh')
    await writeProxyReadme(location.proxyPath!, remoteProxyReadme(location, input.projectName))
  return location
}
