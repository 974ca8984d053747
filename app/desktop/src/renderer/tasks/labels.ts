import { type Task, type TaskStatus, type TaskType, taskStatuses } from '@quillmere/domain/cloud-records'
import { t } from '../text/t.ts'
import type { BranchDiffKind, TaskStatusFilter } from './rules.ts'

/** The status filters that the task column offers. */
export const TASK_STATUS_FILTER_OPTIONS = ['all', 'active', 'finished', 'archived'] as const

/** Newer versions of the service may send unknown statuses, which are shown as they are. */
export const formatTaskStatus = (status: TaskStatus): string =>
  taskStatuses.includes(status) ? t(status) : status

export const formatTaskStatusFilter = (status: TaskStatusFilter): string =>
  status === 'all' ? t('all') : formatTaskStatus(status)

export const formatTaskType = (type: TaskType | undefined): string =>
  t(type === 'test' ? 'testTaskShort' : 'devTaskShort')

/** Returns the title of a task or workflow, preceded by its number if it has one. */
export const formatDisplayTitle = (title: string, displayNo?: number): string =>
  displayNo !== undefined && displayNo >= 1 ? `#${displayNo} ${title.trim()}` : title.trim()

export const formatOwnerName = (task: Task): string => task.owner || 'Unknown user'

export const formatOwnerEmailTip = (task: Task): string => task.ownerEmail || formatOwnerName(task)

export const formatOwnerAriaLabel = (task: Task): string =>
  `${t('owner')}: ${[formatOwnerName(task), task.ownerEmail].filter(Boolean).join(', ')}`

/** Texts for the state of a task's branch compared with its target, or for a conflict. */
export const LABEL_TEXT: Record<BranchDiffKind | 'conflict', string> = {
  synced: 'Synced',
  behind: 'Behind',
  ahead: 'Ahead',
  diverge: 'Diverged',
  conflict: 'Conflict',
}
