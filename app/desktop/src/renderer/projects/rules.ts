import type { Project } from '@quillmere/domain/cloud-records'
import { compareTextDesc } from '../lib/newest-first.ts'
import { userLocalKey } from '../storage/json-cache.ts'
import { listFileName } from '../storage/list-cache.ts'

/** These functions return what the user may do with a project. The fields `can…` of the cloud's response decide. If
 * such a field is missing, the user's role decides. */
export const canEditProject = (project: Project): boolean =>
  project.canEdit ?? (project.role === 'owner' && isOpen(project))

export const canArchiveProject = (project: Project): boolean =>
  project.canArchive ?? (isKeeper(project) && isOpen(project))

export const canRestoreProject = (project: Project): boolean =>
  project.canRestore ?? (isKeeper(project) && project.isArchived && !project.isDestroyed)

export const canDestroyProject = (project: Project): boolean =>
  project.canDestroy ?? (project.role === 'owner' && !project.isDestroyed)

export const canLeaveProject = (project: Project): boolean =>
  project.canLeave ?? (Boolean(project.role) && project.role !== 'owner' && !project.isDestroyed)

const isOpen = (project: Project) => !project.isArchived && !project.isDestroyed
const isKeeper = ({ role }: Project) => role === 'owner' || role === 'admin'

/** Sorts projects: open ones first, then archived ones. In both groups, the newest come first. */
export const sortProjects = (projects: readonly Project[]): Project[] =>
  projects.toSorted(
    (left, right) =>
      projectStatusPriority(left) - projectStatusPriority(right) || compareProjectTimeDesc(left, right),
  )

const projectStatusPriority = ({ isArchived }: Project): number => (isArchived ? 1 : 0)

const compareProjectTimeDesc = (left: Project, right: Project): number =>
  compareTextDesc(left.createdAt || left.updatedAt, right.createdAt || right.updatedAt) ||
  compareTextDesc(left.id, right.id)

/** Returns the name of the cache file for the user's list of projects. Each search has a file of its own. */
export const cacheKey = (userId: string, query: string): string =>
  userLocalKey(userId, listFileName('projects', query))
