import type { Task } from '@quillmere/domain/cloud-records'
import { batch, createEffect, createMemo, createSignal, on, onCleanup } from 'solid-js'
import { getBridge } from '../lib/bridge.ts'
import type { Page } from './page.ts'

/** Which tasks want the user's eye: those that work, and those that ended unseen. */
export function createAttention({
  session,
  taskRecords,
  projects,
  activeWorkflowId,
  tasks,
  activeTaskId,
}: Page) {
  const { taskTurnRuntimeByTask, taskReviewNotices } = taskRecords
  const [quickMessageNotices, setQuickMessageNotices] = createSignal(0)
  /** Turns tell of themselves many times a second; this changes only when one begins or ends. */
  const workingTasks = createMemo(() => Object.keys(taskTurnRuntimeByTask.all()), [], {
    equals: (before, now) => before.join() === now.join(),
  })

  createEffect(
    on([workingTasks, tasks.items, activeTaskId], ([current, visibleTasks, selectedTaskId], before) => {
      const previous = before?.[0] ?? []
      const notices = Object.keys(taskReviewNotices.all())
      const change = noticeChange({
        previous,
        current,
        notices,
        visibleTasks,
        userId: session.userId,
        selectedTaskId,
      })
      batch(() => {
        for (const id of change.cleared) taskReviewNotices.delete(id)
        for (const id of change.raised) taskReviewNotices.set(id, true)
      })
    }),
  )

  const unreadCompletionBadgeCount = createMemo(
    () => Object.keys(taskReviewNotices.all()).length + quickMessageNotices(),
  )
  const showBadge = (count: number) =>
    getBridge()
      ?.notifications.setUnreadTaskCompletions(count)
      .catch(() => {})
  createEffect(() => showBadge(unreadCompletionBadgeCount()))
  onCleanup(() => showBadge(0))

  const count = (scopeOf: (task: Task) => string | undefined) =>
    createMemo(() => countVisibleFlaggedTasksByScope(taskReviewNotices.all(), tasks.items(), scopeOf))
  return {
    workingTasks,
    reviewTaskAttentionByProject: count((task) => task.projectId || projects.active().id),
    reviewTaskAttentionByWorkflow: count((task) => task.workflowId || activeWorkflowId()),
    /** Chats that were answered while the user looked elsewhere. */
    setQuickMessageNotices,
  }
}

interface Check {
  /** In which agents were at work, and are now. */
  previous: readonly string[]
  current: readonly string[]
  notices: readonly string[]
  visibleTasks: readonly Pick<Task, 'id' | 'ownerUserId'>[]
  userId: string
  selectedTaskId: string
}

/** A turn that ended while its owner looked at another task leaves a notice; selecting the task takes it away. */
export function noticeChange({ previous, current, notices, visibleTasks, userId, selectedTaskId }: Check) {
  const owner = new Map(visibleTasks.map((task) => [task.id, task.ownerUserId]))
  const isForeign = (id: string) => owner.has(id) && owner.get(id) !== userId
  return {
    raised: previous.filter(
      (id) => !current.includes(id) && owner.get(id) === userId && id !== selectedTaskId,
    ),
    cleared: notices.filter((id) => id === selectedTaskId || isForeign(id)),
  }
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
