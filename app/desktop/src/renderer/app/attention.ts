import type { Task } from '@quillmere/domain/cloud-records'

export type AgentStatuses = Readonly<Record<string, 'working'>>

interface Check {
  previous: AgentStatuses
  current: AgentStatuses
  notices: Readonly<Record<string, true>>
  visibleTasks: readonly Pick<Task, 'id' | 'ownerUserId'>[]
  userId: string
  selectedTaskId: string
}

/** A turn that ended while its owner looked at another task leaves a notice; selecting the task takes it away. */
export function nextTaskReviewNotices(check: Check): Record<string, true> {
  const { previous, current, notices, visibleTasks, userId, selectedTaskId } = check
  if (!userId) return {}
  const owned = new Set(visibleTasks.filter((task) => task.ownerUserId === userId).map(({ id }) => id))
  const foreign = new Set(visibleTasks.map(({ id }) => id).filter((id) => !owned.has(id)))
  const ended = Object.keys(previous).filter((id) => !Object.hasOwn(current, id) && owned.has(id))
  return Object.fromEntries(
    [...Object.keys(notices), ...ended]
      .filter((id) => id !== selectedTaskId && !foreign.has(id))
      .map((id) => [id, true]),
  )
}

/** How many of the listed tasks carry a flag, for each scope that has any. */
export function countVisibleFlaggedTasksByScope(
  flagged: Readonly<Record<string, true>>,
  visibleTasks: readonly Task[],
  getScopeId: (task: Task) => string | undefined,
): Record<string, number> {
  const counts = new Map<string, number>()
  for (const task of visibleTasks) {
    const scope = Object.hasOwn(flagged, task.id) && getScopeId(task)?.trim()
    if (scope) counts.set(scope, (counts.get(scope) ?? 0) + 1)
  }
  return Object.fromEntries(counts)
}
