import type {
  ProjectMember,
  TaskTodo,
  TodoKind,
  TodoPriority,
  TodoStatus,
} from '@quillmere/domain/cloud-records'
import { t } from '../text/t.ts'
import type { TodoScope } from './rules.ts'

interface Option<Value> {
  value: Value
  label: string
}

export const scopeOptions: readonly TodoScope[] = ['mine', 'task', 'project']

export const statusOptions: readonly Option<TodoStatus>[] = [
  { value: 'todo', label: 'OPEN' },
  { value: 'in_progress', label: 'WIP' },
  { value: 'blocked', label: 'CLOSED' },
  { value: 'resolved', label: 'FINISHED' },
]
export const statusFilterOptions: readonly Option<TodoStatus | 'all'>[] = [
  { value: 'all', label: 'ALL' },
  ...statusOptions,
]

export const priorityOptions: readonly Option<TodoPriority>[] = [
  { value: 'p0', label: 'P0' },
  { value: 'p1', label: 'P1' },
  { value: 'p2', label: 'P2' },
]
export const priorityFilterOptions: readonly Option<TodoPriority | 'all'>[] = [
  { value: 'all', label: 'All' },
  ...priorityOptions,
]

export const statusLabel = (status: TodoStatus): string =>
  statusOptions.find(({ value }) => value === status)?.label ?? status

export const priorityLabel = (priority: TodoPriority): string => priority.toUpperCase()

export function kindTitle(kind: TodoKind): string {
  if (kind === 'bug') return 'Bug'
  if (kind === 'feature') return 'Feature'
  return kind === 'improvement' ? 'Improvement' : 'Task'
}

/** The text fields of a todo. `width` is the width of the field's column in the table, in pixels. */
const description = { field: 'detail', label: 'Description', width: 320 } as const
const progress = { field: 'currentProgress', label: 'Current progress', width: 240 } as const
const evidence = [
  { field: 'reproductionSteps', label: 'Reproduction steps', width: 240 },
  { field: 'expectedResult', label: 'Expected result', width: 200 },
  { field: 'actualResult', label: 'Actual result', width: 200 },
  { field: 'environment', label: 'Environment', width: 160 },
] as const
export const todoTexts = [description, ...evidence, progress]
export const todoTextColumns = [description, progress, ...evidence]

/** Returns the number and the title of the task that a todo belongs to. */
export function taskLabel({ taskDisplayNo, taskTitle, taskId }: TaskTodo): string {
  if (!taskTitle) return `Task ${taskId.slice(0, 8)}`
  return taskDisplayNo ? `#${taskDisplayNo} ${taskTitle}` : taskTitle
}

export function todoScopeLabel(scope: TodoScope): string {
  if (scope === 'mine') return t('todoScopeMine')
  return t(scope === 'task' ? 'todoScopeCurrentSession' : 'todoScopeAll')
}

export const projectMemberDisplayLabel = ({ displayName, email }: Partial<ProjectMember>): string =>
  displayName?.trim() || email?.trim() || 'Unknown user'

export const todoOwnerLabel = ({ ownerName, ownerEmail }: TaskTodo): string =>
  ownerName?.trim() || ownerEmail?.trim() || 'Unassigned'

export function todoOwnerDetailLabel(todo: TaskTodo): string {
  const name = todo.ownerName?.trim()
  const email = todo.ownerEmail?.trim()
  return name && email && name !== email ? `${name} · ${email}` : todoOwnerLabel(todo)
}

export const creatorLabel = ({ creatorName, creatorEmail }: TaskTodo): string =>
  [creatorName?.trim(), creatorEmail?.trim()].filter(Boolean).join(' · ') || 'Unknown user'

export const optionalTodoText = (value: string | undefined): string => value?.trim() || '-'

/** Returns the initials of a member, which are shown in place of a picture. */
export function memberInitials(member: Partial<ProjectMember>): string {
  const label = projectMemberDisplayLabel(member)
  const words = label.split(/\s+/).filter(Boolean)
  const letters = words.length > 1 ? words.slice(0, 2).map((word) => [...word][0]) : [...label].slice(0, 2)
  return letters.join('').toUpperCase()
}
