import type {
  ProjectMember,
  TaskTodo,
  TodoKind,
  TodoPriority,
  TodoStatus,
} from '@quillmere/domain/cloud-records'
import { compareCreatedDesc } from '../lib/newest-first.ts'

/** Which todos are shown: the user's own todos in the project, those of the open task, or all todos of the project. */
export type TodoScope = 'mine' | 'task' | 'project'

export interface TaskContext {
  projectId: string
  workflowId: string
  taskId: string
}

export const TASK_TODO_PAGE_SIZE = 20

/** Returns the ids of the open task, its project and its workflow. Returns `undefined` if one of them is empty. */
export const currentTaskContext = (
  projectId: string,
  workflowId: string,
  taskId: string,
): TaskContext | undefined =>
  projectId && workflowId && taskId ? { projectId, workflowId, taskId } : undefined

export const matchesTaskTodoContext = (todo: TaskTodo, context: TaskContext): boolean =>
  todo.projectId === context.projectId &&
  todo.workflowId === context.workflowId &&
  todo.taskId === context.taskId

export const selectTodoScopeValue = <T>(scope: TodoScope, mine: T, task: T, project: T): T =>
  scope === 'mine' ? mine : scope === 'task' ? task : project

/** Sorts todos by status, then by priority, then by creation time. The order of the statuses is: in progress, to do,
 * resolved, blocked. */
export const sortTaskTodos = (todos: readonly TaskTodo[]): TaskTodo[] =>
  todos.toSorted(
    (left, right) =>
      taskTodoStatusPriority(left.status) - taskTodoStatusPriority(right.status) ||
      taskTodoPriorityScore(right.priority) - taskTodoPriorityScore(left.priority) ||
      compareCreatedDesc(left, right),
  )

function taskTodoStatusPriority(status: TodoStatus): number {
  const index = ['in_progress', 'todo', 'resolved'].indexOf(status)
  return index < 0 ? 3 : index
}

/** Returns 3 for the highest priority (p0), 1 for the lowest (p2), and 0 if there is none. */
const taskTodoPriorityScore = (priority: TodoPriority | undefined): number =>
  ['p2', 'p1', 'p0'].indexOf(priority ?? '') + 1

export const isOpenTaskTodo = (status: TodoStatus): boolean => status === 'todo' || status === 'in_progress'

/** Returns the selected values with one value added, or removed if it was selected. "all" removes all values. */
export function toggleFilter<Value extends string>(
  selected: readonly Value[],
  value: Value | 'all',
): Value[] {
  if (value === 'all') return []
  return selected.includes(value) ? selected.filter((other) => other !== value) : [...selected, value]
}

/** The filters of the table. An empty field has no effect. */
export interface TaskTodoTableFilters {
  priorities: readonly TodoPriority[]
  kinds: readonly TodoKind[]
  statuses: readonly TodoStatus[]
  ownerQuery: string
}

export function matchesTaskTodoTableFilters(todo: TaskTodo, filters: TaskTodoTableFilters): boolean {
  const owner = [todo.ownerName, todo.ownerEmail, todo.ownerUserId].join(' ')
  return (
    isChosen(todo.priority, filters.priorities) &&
    isChosen(todo.kind, filters.kinds) &&
    isChosen(todo.status, filters.statuses) &&
    plain(owner).includes(plain(filters.ownerQuery))
  )
}

export function filterTodoOwnerMembers(members: readonly ProjectMember[], query: string): ProjectMember[] {
  const wanted = plain(query)
  return members.filter(
    ({ displayName, email }) => plain(displayName).includes(wanted) || plain(email).includes(wanted),
  )
}

const isChosen = <T>(value: T, chosen: readonly T[]) => chosen.length === 0 || chosen.includes(value)
const plain = (text = '') => text.trim().toLocaleLowerCase()
