import type { TaskStatus, TodoStatus } from '@quillmere/domain/cloud-records'
import { t } from '../../text/t.ts'
import type { WorkStatus } from '../records.ts'

const numbers = new Intl.NumberFormat()

export const formatNumber = (value: number): string => numbers.format(value)

function taskStatusLabel(status: TaskStatus): string {
  switch (status) {
    case 'active':
      return t('dailySummaryActive')
    case 'review':
      return t('dailySummaryReview')
    case 'finished':
      return t('dailySummaryCompleted')
    default:
      return t('dailySummaryArchived')
  }
}

export function todoStatusLabel(status: TodoStatus): string {
  switch (status) {
    case 'todo':
      return t('dailySummaryTodoStatusTodo')
    case 'in_progress':
      return t('dailySummaryTodoStatusInProgress')
    case 'blocked':
      return t('dailySummaryTodoStatusBlocked')
    default:
      return t('dailySummaryTodoStatusResolved')
  }
}

export const detailStatusLabel = (work: WorkStatus): string =>
  work.type === 'task' ? taskStatusLabel(work.status) : todoStatusLabel(work.status)

/** Returns the percentage of a person's todos that are resolved. Without any todos it is 100. */
export function todoClosureRate(openTodos: number, resolvedTodos: number): number {
  const all = openTodos + resolvedTodos
  return all ? Math.round((resolvedTodos / all) * 100) : 100
}
