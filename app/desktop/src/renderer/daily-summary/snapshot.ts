import type { Project, Task, TaskTodo, Workflow } from '@quillmere/domain/cloud-records'
import type { AgentTurnChangeSummary } from '@quillmere/domain/workspace-records'
import { formatRepositoryLabel } from '../projects/labels.ts'
import { inLanguage } from '../text/t.ts'
import {
  memberByEmail,
  mergeMembers,
  normalizeCommitAuthor,
  normalizeCurrentUser,
  normalizeProjectMember,
  normalizeTaskOwner,
  normalizeTodoOwner,
} from './people.ts'
import type {
  CurrentUser,
  DailySummaryGitCommit,
  DailySummaryHealth,
  DailySummaryMember,
  DailySummaryProject,
  DailySummaryProjectWorkItem,
  DailySummarySnapshot,
  DailySummaryStats,
  DailySummaryTaskSignal,
} from './records.ts'
import { compareNewest } from './times.ts'
import {
  countTaskStatus,
  createCommitProjectWorkItem,
  createTaskWorkItem,
  describeStatus,
} from './work-items.ts'

/** Maximum number of entries in the lists of finished work, risks and next steps. */
export const LIST_LIMIT = 4
const archivedRisk = () =>
  inLanguage(
    'The project is archived. The summary shows what was read last.',
    '项目已归档，摘要只展示最近缓存和基础项目信息。',
  )

interface SnapshotInput {
  projects: readonly Project[]
  workflows: readonly Workflow[]
  tasks: readonly Task[]
  activeProjectId: string
  currentUser: CurrentUser
  /** What agents have changed, by task id. */
  taskChangeSummaries?: ReadonlyMap<string, AgentTurnChangeSummary>
  gitCommits?: readonly DailySummaryGitCommit[]
  todos?: readonly TaskTodo[]
}

interface ProjectWork {
  workItems: DailySummaryProjectWorkItem[]
  owners: DailySummaryMember[]
  tasks: DailySummaryTaskSignal[]
  todos: TaskTodo[]
  commits: DailySummaryGitCommit[]
}

/** Creates the list of projects and people from which a summary can be generated. */
export function createDailySummarySnapshot(input: SnapshotInput): DailySummarySnapshot {
  const user = normalizeCurrentUser(input.currentUser)
  const projects = input.projects.filter(({ isDestroyed }) => !isDestroyed)
  if (!projects.length) return { projects: [], members: [user] }

  const people = new Map<string, DailySummaryMember>()
  const register = (person: DailySummaryMember) => people.set(person.id, person)
  for (const task of input.tasks) if (!task.deletedAt) register(normalizeTaskOwner(task))

  const work = groupByProject(input)
  /** The members of all projects, to find the authors of commits. An author may be a member of another project only. */
  const accounts = projects.flatMap((project) => project.members.map(normalizeProjectMember))
  const summaries = projects.map((project) => {
    const own = work.get(project.id) ?? emptyWork()
    const members = mergeMembers([
      ...(project.members.length ? project.members.map(normalizeProjectMember) : [user]),
      ...own.owners,
      ...own.todos.map(normalizeTodoOwner),
      ...own.commits.map(
        (commit) => memberByEmail(accounts, commit.authorEmail) ?? normalizeCommitAuthor(commit),
      ),
    ])
    members.forEach(register)
    return createProjectSummary(project, members, own)
  })
  const members = [...people.values()].sort((left, right) => left.name.localeCompare(right.name))
  return { projects: summaries, members }
}

const emptyWork = (): ProjectWork => ({ workItems: [], owners: [], tasks: [], todos: [], commits: [] })

function groupByProject(input: SnapshotInput): Map<string, ProjectWork> {
  const work = new Map<string, ProjectWork>()
  const of = (projectId: string) => {
    const own = work.get(projectId) ?? emptyWork()
    work.set(projectId, own)
    return own
  }
  const workflows = new Map(input.workflows.map((workflow) => [workflow.id, workflow]))
  for (const task of input.tasks) {
    const workflow = workflows.get(task.workflowId)
    const projectId = task.projectId || workflow?.projectId || input.activeProjectId
    if (task.deletedAt || !projectId) continue
    const own = of(projectId)
    const changes = input.taskChangeSummaries?.get(task.id)
    own.workItems.push(createTaskWorkItem(task, projectId, workflow?.name, changes))
    own.owners.push(normalizeTaskOwner(task))
    own.tasks.push(createTaskSignal(task, projectId, workflow?.name))
  }
  for (const todo of input.todos ?? []) if (!todo.deletedAt) of(todo.projectId).todos.push(todo)
  for (const commit of input.gitCommits ?? []) of(commit.projectId).commits.push(commit)
  return work
}

const createTaskSignal = (
  task: Task,
  projectId: string,
  workflowName: string | undefined,
): DailySummaryTaskSignal => ({
  id: task.id,
  projectId,
  workflowId: task.workflowId,
  workflowName: workflowName || 'Uncategorized',
  title: task.title,
  status: task.status,
  ownerUserId: task.ownerUserId,
  ownerName: task.owner,
  ownerEmail: task.ownerEmail,
  createdAt: task.createdAt || task.updatedAt,
  updatedAt: task.updatedAt,
})

function createProjectSummary(
  project: Project,
  members: readonly DailySummaryMember[],
  { workItems, tasks, todos, commits }: ProjectWork,
): DailySummaryProject {
  const activity = [...workItems, ...commits.map((commit) => createCommitProjectWorkItem(project.id, commit))]
  activity.sort((left, right) => compareNewest(left.at, right.at))
  const stats = countTaskStatus(activity)
  const openTodos = todos.filter(isOpenTodo)
  return {
    id: project.id,
    name: project.name,
    repositoryLabel: formatRepositoryLabel(project.repositoryUrl),
    health: healthOf(project, stats, openTodos),
    members: members.map(({ id }) => id),
    focus: createProjectFocus(project.name, countTaskStatus(workItems), {
      tasks: workItems.length,
      openTodos: openTodos.length,
      commits: commits.length,
    }),
    risks: project.isArchived ? [archivedRisk()] : [],
    next: describeStatus(activity, 'active').slice(0, LIST_LIMIT),
    stats,
    workItems,
    commits: commits.toSorted((left, right) => compareNewest(left.committedAt, right.committedAt)),
    tasks,
    todos,
  }
}

export const isOpenTodo = ({ status, deletedAt }: TaskTodo): boolean => status !== 'resolved' && !deletedAt

function healthOf(project: Project, stats: DailySummaryStats, openTodos: TaskTodo[]): DailySummaryHealth {
  const isUrgent = ({ status, priority }: TaskTodo) => status === 'blocked' || priority === 'p0'
  if (project.isArchived || openTodos.some(isUrgent)) return 'blocked'
  return stats.review || stats.risks || openTodos.length ? 'watch' : 'steady'
}

function createProjectFocus(
  name: string,
  { active, review, completed }: DailySummaryStats,
  { tasks, openTodos, commits }: { tasks: number; openTodos: number; commits: number },
): string {
  if (tasks + commits > 0)
    return inLanguage(
      `${name}: tasks ${tasks}, open TODOs ${openTodos}, commits ${commits}. In progress ${active}, waiting for review ${review}, completed ${completed}.`,
      `${name} 当前已接入 ${tasks} 条任务信号、${openTodos} 个未关闭 TODO 和 ${commits} 条 commit 信号，其中 ${active} 个进行中、${review} 个待 Review、${completed} 个已完成。`,
    )
  if (openTodos > 0)
    return inLanguage(
      `${name}: open TODOs ${openTodos}, but no task or commit in the selected period.`,
      `${name} 当前有 ${openTodos} 个未关闭 TODO，但所选时间范围没有任务或 commit 活动。`,
    )
  return inLanguage(
    `${name}: no task, TODO or commit in the selected period.`,
    `${name} 已接入真实项目数据，但当前时间范围没有任务、TODO 或 commit 信号。`,
  )
}
