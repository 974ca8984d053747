import type { Workflow, WorkflowStatus } from '@quillmere/domain/cloud-records'
import { compareCreatedDesc } from '../lib/newest-first.ts'
import { userLocalKey } from '../storage/json-cache.ts'
import { listFileName } from '../storage/list-cache.ts'

/** Returns the id of the workflow to open if the user has not chosen one yet: the first active workflow with
 * unfinished tasks, otherwise the first of all. */
export const defaultActiveWorkflowId = (workflows: readonly Workflow[]): string =>
  (workflows.find(({ status, activeTasks }) => status === 'active' && activeTasks > 0) ?? workflows[0])?.id ??
  ''

export const sortWorkflows = (workflows: readonly Workflow[]): Workflow[] =>
  workflows.toSorted(
    (left, right) =>
      workflowStatusPriority(left.status) - workflowStatusPriority(right.status) ||
      compareCreatedDesc(left, right),
  )

const workflowStatusPriority = (status: WorkflowStatus): number =>
  status === 'active' ? 0 : status === 'archived' ? 1 : 2

/** Returns the name of the cache file for a project's list of workflows. Each search has a file of its own. */
export const cacheKey = (userId: string, projectId: string, query: string): string =>
  userLocalKey(userId, 'projects', projectId, listFileName('workflows', query))
