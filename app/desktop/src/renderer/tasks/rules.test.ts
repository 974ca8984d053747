import type { Task } from '@quillmere/domain/cloud-records'
import type { TaskGitInfo } from '@quillmere/domain/workspace-records'
import { expect, test } from 'vitest'
import * as dialog from './dialog-rules.ts'
import { formatDisplayTitle, formatOwnerAriaLabel, formatOwnerEmailTip } from './labels.ts'
import * as rules from './rules.ts'

const task = (id: string, fields: Partial<Task> = {}) =>
  ({ id, status: 'active', ownerUserId: 'ada', isTop: false, ...fields }) as Task

test('pins come first in the own list alone; then the state and the age decide', () => {
  const tasks = [
    task('finished', { status: 'finished', createdAt: '2027' }),
    task('archived', { status: 'archived', createdAt: '2026' }),
    task('review', { status: 'review', createdAt: '2027' }),
    task('old', { createdAt: '2025' }),
    task('new', { createdAt: '2026' }),
    task('pinned', { status: 'finished', isTop: true, pinnedAt: '2026' }),
    task('pinned later', { status: 'finished', isTop: true, pinnedAt: '2027' }),
  ]
  const order = (scope: 'mine' | 'all') =>
    rules.sortTasks(rules.filterTasksForScope(tasks, scope, 'ada'), scope).map(({ id }) => id)
  const rest = ['new', 'old', 'review', 'archived', 'finished']
  expect(order('mine')).toEqual(['pinned later', 'pinned', ...rest])
  expect(order('all')).toEqual([...rest, 'pinned later', 'pinned'])
  expect(tasks.at(-1)!.isTop).toBe(true)
})

test('a file name holds no character of an id or a search that could lead elsewhere', () => {
  expect(rules.cacheKey('a:b', 'p q', 'w/../x', 'mine', 'all', ' ')).toBe(
    'users/a_b/projects/p_q/workflows/w_.._x/tasks.mine.status-all.search-_.json',
  )
  expect(rules.cacheKey('a', 'p', 'w', 'all', 'finished', '')).toBe(
    'users/a/projects/p/workflows/w/tasks.all.status-finished.json',
  )
})

test('a card tells how the branch stands, and its owner what the agent does', () => {
  const kind = (ahead: number, behind: number, targetExists = true) =>
    rules.getBranchDiffKind({ ahead, behind, targetExists } as TaskGitInfo)
  expect([kind(0, 0), kind(2, 0), kind(0, 5), kind(2, 1), kind(0, 5, false)]).toEqual([
    'synced',
    'ahead',
    'behind',
    'diverge',
    'ahead',
  ])
  const context = {
    currentUserId: 'ada',
    workingTasks: ['a', 'b'],
    taskReviewNotices: { a: {}, c: {} },
  }
  const attention = (id: string, ownerUserId = 'ada') =>
    rules.getTaskAttentionState(task(id, { ownerUserId }), context)
  expect([attention('a'), attention('b'), attention('c'), attention('d'), attention('a', 'bob')]).toEqual([
    'working',
    'working',
    'review',
    undefined,
    undefined,
  ])
  expect([formatDisplayTitle(' Fix ', 12), formatDisplayTitle(' Fix ', 0)]).toEqual(['#12 Fix', 'Fix'])
  expect(formatOwnerEmailTip(task('a'))).toBe('Unknown user')
  expect(formatOwnerAriaLabel(task('a', { owner: 'Ada', ownerEmail: 'a@x' }))).toBe('Owner: Ada, a@x')
})

test('branches of the dialog', () => {
  const tracking = dialog.normalizeTaskTrackingBranch
  expect(tracking(' ', ' refs/heads/task/x ')).toBe('origin/task/x')
  expect(tracking('refs/remotes/origin/main', 'x')).toBe('origin/main')
  expect(tracking('main', 'x')).toBe('origin/main')
  expect(tracking('', ' ')).toBe('')
  expect(() => tracking('', 'a b')).toThrow('Target branch contains unsupported characters.')
  const source = (sourceBranch: string, ...remote: string[]) =>
    dialog.branchValueForTask(task('t', { sourceBranch }), remote)
  expect([source('', 'origin/main'), source('x', 'origin/main'), source('origin/y')]).toEqual([
    'origin/main',
    'x',
    'origin/y',
  ])
})
