import type { Project, Task, TaskTodo, Workflow } from '@quillmere/domain/cloud-records'
import { vi } from 'vitest'
import { setLanguage } from '../../text/t.ts'
import { buildDailySummaryContext } from '../context.ts'
import type { DailySummaryGitCommit, DailySummaryRange } from '../records.ts'
import { createDailySummarySnapshot } from '../snapshot.ts'

// The tests compare Chinese texts, so switch the page to Chinese.
vi.stubGlobal('document', { documentElement: {} })
await setLanguage('zh-CN')

/** Returns a time in March 2026. The summaries in the tests cover the day that ends on 8 March at noon. Their figures
 * about code cover the seven days before that time. */
export const day = (date: number, time = '12:00:00.000') =>
  `2026-03-${String(date).padStart(2, '0')}T${time}Z`
export const range: DailySummaryRange = { startIso: day(7), endIso: day(8), label: 'The last day' }

const me = { id: 'ann', name: 'Ann', email: 'ann@example.com' }
const bob = { userId: 'bob', displayName: 'Bob', email: 'bob@example.com' }

export const project = (fields: Partial<Project> = {}) =>
  ({ id: 'p', name: 'Atlas', repositoryUrl: '', members: [bob], ...fields }) as Project

let count = 0
export const task = (fields: Partial<Task> = {}) =>
  ({
    id: `task-${++count}`,
    projectId: 'p',
    workflowId: 'w',
    title: 'Sign in',
    status: 'active',
    owner: 'Bob',
    ownerUserId: 'bob',
    ownerEmail: 'bob@example.com',
    createdAt: day(1),
    updatedAt: day(1),
    ...fields,
  }) as Task

export const todo = (fields: Partial<TaskTodo> = {}) =>
  ({
    id: `todo-${++count}`,
    projectId: 'p',
    taskId: 'task',
    title: 'Ask',
    status: 'todo',
    priority: 'p2',
    ownerUserId: 'bob',
    createdAt: day(1),
    updatedAt: day(1),
    ...fields,
  }) as TaskTodo

export const commit = (fields: Partial<DailySummaryGitCommit> = {}): DailySummaryGitCommit => ({
  hash: `hash-${++count}`,
  shortHash: 'abc',
  authorName: 'Bob',
  authorEmail: 'bob@example.com',
  committedAt: day(8, '10:00:00.000'),
  subject: 'Add login',
  files: [{ path: 'server/a.ts', added: 3, deleted: 1 }],
  totalAdded: 3,
  totalDeleted: 1,
  totalFiles: 1,
  projectId: 'p',
  projectName: 'Atlas',
  ...fields,
})

interface Work {
  projects?: Project[]
  tasks?: Task[]
  todos?: TaskTodo[]
  gitCommits?: DailySummaryGitCommit[]
}

export const snapshotOf = ({ projects = [project()], tasks = [], ...work }: Work) =>
  createDailySummarySnapshot({
    projects,
    tasks,
    workflows: [{ id: 'w', projectId: 'p', name: 'Main' } as Workflow],
    activeProjectId: 'p',
    currentUser: me,
    ...work,
  })

export const contextOf = (work: Work) => buildDailySummaryContext(snapshotOf(work), 'project', 'p', range)
