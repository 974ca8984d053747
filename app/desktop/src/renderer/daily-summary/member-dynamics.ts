import type { TaskTodo } from '@quillmere/domain/cloud-records'
import { distinctTexts } from './figures.ts'
import { memberMatchesSummary, taskMatchesMember, todoMatchesMember } from './people.ts'
import type {
  DailySummaryContext,
  DailySummaryMember,
  DailySummaryMemberDetail,
  DailySummaryMemberDynamics,
  DailySummaryMemberMetric,
  DailySummaryTaskSignal,
  MemberWorkSummary,
} from './records.ts'
import { isOpenTodo } from './snapshot.ts'
import { compareNewest, isWithinRange, latestTimestamp } from './times.ts'
import { compareTodoRisk, finishedAt, progressOf, toTodoRisk } from './todo-facts.ts'

const HIGHLIGHT_LIMIT = 8
const OPEN_TODO_LIMIT = 4
const DETAIL_LIMIT = 20

/** Returns what each member has done during the range, and what they are working on now. The member who was active
 * last comes first. */
export const createMemberDynamics = (context: DailySummaryContext): DailySummaryMemberDynamics[] =>
  context.members
    .map((member) => dynamicsOf(member, context))
    .sort(
      (left, right) => compareNewest(left.latestAt, right.latestAt) || left.name.localeCompare(right.name),
    )

function dynamicsOf(member: DailySummaryMember, context: DailySummaryContext): DailySummaryMemberDynamics {
  const isRecent = (time: string | undefined) => isWithinRange(time, context.range)
  const tasks = context.tasks.filter((task) => taskMatchesMember(task, member))
  const todos = context.todos.filter((todo) => !todo.deletedAt && todoMatchesMember(todo, member))
  const code = context.memberSummaries.find((summary) => memberMatchesSummary(member, summary))

  const inProgress = tasks.filter(isInProgress)
  const finished = tasks.filter(({ status, updatedAt }) => status === 'finished' && isRecent(updatedAt))
  const open = todos.filter(isOpenTodo)
  const resolved = todos.filter(({ status }) => status === 'resolved')
  const details = [
    ...tasks.filter((task) => isInProgress(task) || isRecent(task.updatedAt)).map(toTaskDetail),
    ...todos
      .filter((todo) => isOpenTodo(todo) || isRecent(todo.updatedAt) || isRecent(todo.resolvedAt))
      .map(toTodoDetail),
  ].sort((left, right) => compareNewest(left.updatedAt, right.updatedAt))

  const metric = toMemberMetric(member, code)
  return {
    ...metric,
    latestAt: latestTimestamp([details[0]?.updatedAt, metric.latestAt]),
    completedHighlights: distinctTexts(
      [
        ...(code ? [...code.features, ...code.improvements, ...code.bugfixes] : []),
        ...finished.map(({ title }) => title),
        ...resolved.filter((todo) => isRecent(finishedAt(todo))).map(({ title }) => title),
      ],
      HIGHLIGHT_LIMIT,
    ),
    progressHighlights: distinctTexts(
      [
        ...inProgress.filter(({ updatedAt }) => isRecent(updatedAt)).map(({ title }) => title),
        ...open
          .filter((todo) => progressOf(todo) && isRecent(todo.updatedAt))
          .map((todo) => `${todo.title}: ${progressOf(todo)}`),
      ],
      HIGHLIGHT_LIMIT,
    ),
    activeTasks: inProgress.filter(({ status }) => status === 'active').length,
    reviewTasks: inProgress.filter(({ status }) => status === 'review').length,
    completedTasks: finished.length,
    openTodos: open.length,
    blockedTodos: open.filter(({ status }) => status === 'blocked').length,
    resolvedTodos: resolved.length,
    todoHighlights: open.toSorted(compareTodoRisk).slice(0, OPEN_TODO_LIMIT).map(toTodoRisk),
    details: details.slice(0, DETAIL_LIMIT),
  }
}

export const toMemberMetric = (
  { id, name, email, initials }: DailySummaryMember,
  code: MemberWorkSummary | undefined,
): DailySummaryMemberMetric => ({
  id,
  name,
  email,
  initials,
  latestAt: code?.latestAt ?? '',
  commitCount: code?.commitCount ?? 0,
  changedFiles: code?.changedFiles ?? 0,
  additions: code?.totalAdded ?? 0,
  deletions: code?.totalDeleted ?? 0,
})

const isInProgress = ({ status }: DailySummaryTaskSignal) => status === 'active' || status === 'review'

const toTaskDetail = ({
  id,
  title,
  status,
  updatedAt,
}: DailySummaryTaskSignal): DailySummaryMemberDetail => ({
  id: `task:${id}`,
  type: 'task',
  title,
  status,
  updatedAt,
})

const toTodoDetail = (todo: TaskTodo): DailySummaryMemberDetail => ({
  id: `todo:${todo.id}`,
  type: 'todo',
  title: todo.title,
  status: todo.status,
  priority: todo.priority,
  updatedAt: finishedAt(todo),
})
