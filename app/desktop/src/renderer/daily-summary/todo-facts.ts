import type { TaskTodo } from '@quillmere/domain/cloud-records'
import type { DailySummaryTodoRisk } from './records.ts'
import { compareNewest } from './times.ts'

const PRIORITY_SCORE: Partial<Record<string, number>> = { p0: 3, p1: 2, p2: 1 }

/** Compares two todos for sorting by urgency: blocked ones come first, then those with the highest priority, then the
 * newest. */
export function compareTodoRisk(left: TaskTodo, right: TaskTodo): number {
  const blocked = Number(right.status === 'blocked') - Number(left.status === 'blocked')
  const urgent = (PRIORITY_SCORE[right.priority] ?? 0) - (PRIORITY_SCORE[left.priority] ?? 0)
  return blocked || urgent || compareNewest(left.updatedAt, right.updatedAt)
}

export const toTodoRisk = (todo: TaskTodo): DailySummaryTodoRisk => ({
  id: todo.id,
  title: todo.title,
  status: todo.status,
  priority: todo.priority,
  detail: progressOf(todo) || todo.detail?.trim() || '',
  updatedAt: todo.updatedAt,
})

export const progressOf = ({ currentProgress }: TaskTodo): string => currentProgress?.trim() ?? ''

/** Returns the time when the todo was resolved. If that is unknown, returns the time of its last change. */
export const finishedAt = ({ resolvedAt, updatedAt }: TaskTodo): string => resolvedAt || updatedAt
