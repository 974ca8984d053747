import type { TaskTodo } from '@quillmere/domain/cloud-records'
import type { ImageAttachment } from '@quillmere/domain/shell-records'
import type { GitOperationState, TaskGitInfo } from '@quillmere/domain/workspace-records'
import { expect, test } from 'vitest'
import type { TaskTimelineItem } from '../conversation/timeline.ts'
import {
  buildFailedOperationContext,
  buildGitOperationRuntimeContext,
  buildResolveGitConflictPrompt,
  buildTaskRuntimePrompt,
} from './task-prompts.ts'
import { buildCheckTodoImplementationPrompt } from './todo-prompt.ts'
import { buildSyncWikiPrompt } from './wiki-prompt.ts'

const gitInfo = { workingBranch: 'task', targetBranch: 'origin/main', worktreePath: '/w' } as TaskGitInfo
const paused = (kind: GitOperationState['kind'], ...conflictedFiles: string[]) => ({ kind, conflictedFiles })

test('images are listed for the agent, and stand for a text that is missing', () => {
  const image = { name: 'a.png', mimeType: 'image/png', localPath: '/i/a.png' } as ImageAttachment
  expect(buildTaskRuntimePrompt('  ', [])).toBe('')
  expect(buildTaskRuntimePrompt(' ', [{ ...image, width: 4, height: 3 }, image]).split('\n')).toEqual([
    'Please inspect the attached image(s).',
    '',
    expect.stringContaining('Attached images are saved as local files'),
    '1. a.png (image/png, 4x3)',
    '   local path: /i/a.png',
    '2. a.png (image/png)',
    '   local path: /i/a.png',
  ])
})

test('a paused Git operation is told with its conflicts and the command that continues it', () => {
  expect(buildGitOperationRuntimeContext(gitInfo)).toBe('')
  const told = buildGitOperationRuntimeContext({ ...gitInfo, operationState: paused('rebase') })
  expect(told.split('\n').slice(0, 7)).toEqual([
    'Current Git operation context:',
    '- Operation: rebase',
    '- Working branch: task',
    '- Source branch: origin/main',
    '- Worktree: /w',
    '- Conflicted files:',
    '- No conflicted files reported by Git.',
  ])

  const resolve = buildResolveGitConflictPrompt(gitInfo, {
    ...paused('cherry-pick', 'b', 'a'),
    branch: 'mine',
  })
  expect(resolve).toContain('- Operation: Cherry-pick\n- Working branch: mine')
  expect(resolve).toContain('- b\n- a\n')
  expect(resolve).toContain('and then `git cherry-pick --continue`.')
  const unknown = buildResolveGitConflictPrompt(gitInfo, paused('unknown', 'a'))
  expect(unknown).toContain('- Operation: Git operation\n')
  expect(unknown).toContain('and then `git commit`.')
})

test('a failed Git operation is told once, with the end of its reason, to the request that follows it', () => {
  const payload = { title: 'Commit', status: 'failed', error: `${'x'.repeat(9000)}\n2 problems`, steps: [] }
  const card = { kind: 'operation', payload } as unknown as TaskTimelineItem
  const said = (unheard?: true) => ({ role: 'user', body: 'Mend that', unheard }) as TaskTimelineItem
  const told = buildFailedOperationContext([said(), card])
  expect(told).toMatch(/^The user has just tried .*\nCommit: Failed\nError: x+\n2 problems$/)
  expect(told.length).toBeLessThan(4200)
  expect(buildFailedOperationContext([card, said(true)])).toBe(told)
  expect(buildFailedOperationContext([card, said()])).toBe('')
  const done = {
    kind: 'operation',
    payload: { ...payload, status: 'success' },
  } as unknown as TaskTimelineItem
  expect(buildFailedOperationContext([card, done])).toBe('')
})

test('the wiki is updated from the end of the chat, long messages cut', () => {
  const names = { projectName: 'App', taskTitle: 'Fix', taskId: 't', workingBranch: '', baseBranch: 'main' }
  const recentMessages = Array.from({ length: 30 }, (_, index) => ({
    role: 'user' as const,
    author: 'Ann',
    createdAt: '10:00',
    body: `${index}\n\n\n\n${'x'.repeat(5000)}`,
  }))
  const prompt = buildSyncWikiPrompt({ ...names, repositoryUrl: '', recentMessages })
  expect(prompt).toContain('- Repository: not configured\n- Task: Fix (t)\n- Working branch: unknown')
  expect(prompt.match(/- user · Ann · 10:00:\n\d+\n\nx+/g)).toHaveLength(24)
  expect(prompt).toContain(`10:00:\n6\n\n${'x'.repeat(2397)}\n\n- user`)
  expect(buildSyncWikiPrompt({ ...names, repositoryUrl: '', recentMessages: [] })).toContain(
    'Recent task chat:\n- No recent task chat messages',
  )
})

test('a todo is checked with the evidence that it has', () => {
  const todo = {
    id: 'todo_1',
    taskId: 'tsk_1',
    taskTitle: 'Fix',
    title: 'Broken',
    kind: 'bug',
    status: 'in_progress',
    priority: 'p1',
    ownerUserId: 'usr_1',
    ownerEmail: 'ann@example.com',
    detail: ' It fails. ',
    environment: ' ',
  } as TaskTodo
  const place = { projectName: 'App', activeTaskTitle: 'Now', workingBranch: 'task', worktreePath: '' }
  const prompt = buildCheckTodoImplementationPrompt({ ...place, todo: { ...todo, taskDisplayNo: 7 } })
  expect(prompt).toContain('- Worktree: unknown')
  expect(prompt).toContain('- Source task: #7 Fix\n- Kind: bug\n- Status: in_progress\n- Priority: p1')
  expect(prompt).toContain(
    '- Owner: ann@example.com (usr_1)\n- Title: Broken\n- Description: It fails.\n\nInstr',
  )
  expect(prompt).toContain('update TODO todo_1 to resolved')
})
