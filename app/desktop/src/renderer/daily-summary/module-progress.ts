import type { TaskTodo } from '@quillmere/domain/cloud-records'
import { groupBy } from './figures.ts'
import type {
  DailySummaryContext,
  DailySummaryModuleProgress,
  DailySummaryModuleWorkItem,
  DailySummaryTaskSignal,
} from './records.ts'
import { isOpenTodo } from './snapshot.ts'
import { compareNewest, isWithinRange, latestTimestamp } from './times.ts'
import { compareTodoRisk, finishedAt, progressOf, toTodoRisk } from './todo-facts.ts'

const MODULE_LIMIT = 24
const WORK_ITEM_LIMIT = 8
const RISK_LIMIT = 6

interface TaskWithTodos {
  task: DailySummaryTaskSignal
  todos: TaskTodo[]
}

/** Returns the progress of each workflow, which the report calls a module. Workflows with the most blocked and open
 * todos come first. */
export function createModuleProgress(context: DailySummaryContext): DailySummaryModuleProgress[] {
  const modules = groupBy(relevantTasks(context), ({ task }) => task.workflowId || task.workflowName)
  return [...modules]
    .map(([id, tasks]) => progressOfModule(id, tasks, context))
    .sort(
      (left, right) =>
        right.blockedTodos - left.blockedTodos ||
        right.openTodos - left.openTodos ||
        right.workItems.length - left.workItems.length ||
        compareNewest(left.latestAt, right.latestAt) ||
        left.module.localeCompare(right.module),
    )
    .slice(0, MODULE_LIMIT)
}

/** Returns the tasks to report on: those in progress or in review, those with open todos, and those changed during
 * the range. */
function relevantTasks({ tasks, todos, range }: DailySummaryContext): TaskWithTodos[] {
  const todosByTask = groupBy(
    todos.filter(({ deletedAt }) => !deletedAt),
    ({ taskId }) => taskId,
  )
  return tasks
    .map((task) => ({ task, todos: todosByTask.get(task.id) ?? [] }))
    .filter(
      ({ task, todos }) =>
        isWithinRange(task.updatedAt, range) ||
        task.status === 'active' ||
        task.status === 'review' ||
        todos.some(
          (todo) =>
            isOpenTodo(todo) || isWithinRange(todo.updatedAt, range) || isWithinRange(todo.resolvedAt, range),
        ),
    )
}

function progressOfModule(
  id: string,
  entries: TaskWithTodos[],
  context: DailySummaryContext,
): DailySummaryModuleProgress {
  const isRecent = (time: string) => isWithinRange(time, context.range)
  const tasks = entries.map(({ task }) => task)
  const todos = entries.flatMap((entry) => entry.todos)
  const open = todos.filter(isOpenTodo)
  const touched = tasks.filter(({ updatedAt }) => isRecent(updatedAt))
  const workItems = [
    ...touched.map((task) => toTaskWorkItem(task, context)),
    ...todos.filter((todo) => todo.status === 'resolved' && isRecent(finishedAt(todo))).map(toTodoWorkItem),
    ...open.filter((todo) => progressOf(todo) && isRecent(todo.updatedAt)).map(toTodoWorkItem),
  ]
    .sort((left, right) => compareNewest(left.updatedAt, right.updatedAt))
    .slice(0, WORK_ITEM_LIMIT)
  const risks = open.sort(compareTodoRisk).slice(0, RISK_LIMIT).map(toTodoRisk)
  const countTasks = (status: string, among = tasks) => among.filter((task) => task.status === status).length
  return {
    id,
    module: tasks[0]!.workflowName,
    activeTasks: countTasks('active'),
    reviewTasks: countTasks('review'),
    completedTasks: countTasks('finished', touched),
    openTodos: open.length,
    blockedTodos: open.filter(({ status }) => status === 'blocked').length,
    workItems,
    risks,
    latestAt: latestTimestamp([...workItems, ...risks, ...tasks].map(({ updatedAt }) => updatedAt)),
  }
}

function toTaskWorkItem(
  { id, title, status, updatedAt }: DailySummaryTaskSignal,
  { workItems }: DailySummaryContext,
): DailySummaryModuleWorkItem {
  const changes = workItems.find(({ taskId }) => taskId === id)?.changeSummary
  return {
    id: `task:${id}`,
    type: 'task',
    title,
    status,
    detail: '',
    changedFiles: changes?.totalFiles ?? 0,
    additions: changes?.totalAdded ?? 0,
    deletions: changes?.totalDeleted ?? 0,
    updatedAt,
  }
}

const toTodoWorkItem = (todo: TaskTodo): DailySummaryModuleWorkItem => ({
  id: `todo:${todo.id}`,
  type: 'todo',
  title: todo.title,
  status: todo.status,
  detail: progressOf(todo),
  changedFiles: 0,
  additions: 0,
  deletions: 0,
  updatedAt: finishedAt(todo),
})
