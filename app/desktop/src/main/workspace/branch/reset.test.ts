import { rename } from 'node:fs/promises'
import { expect, test, vi } from 'vitest'
import { taskWorktree } from '../testing/bindings.ts'
import { git, writeFiles } from '../testing/repositories.ts'
import { resetTaskChanges } from './reset.ts'

vi.mock('node:fs/promises', async (original) => {
  const real = await original<typeof import('node:fs/promises')>()
  return { ...real, rename: vi.fn(real.rename) }
})

test('a reset touches nothing while another program has one of the files open', async () => {
  const { worktree, taskBinding } = taskWorktree({ 'a.txt': 'a\n', 'book.xlsx': 'one' })
  writeFiles(worktree, { 'a.txt': 'changed\n', 'book.xlsx': 'two', 'new.txt': '' })
  const before = git(worktree, 'status', '--porcelain')
  const move = vi.mocked(rename).getMockImplementation()!
  // As Windows answers.
  vi.mocked(rename).mockImplementation(async (from, to) => {
    if (`${from}`.endsWith('book.xlsx')) throw Object.assign(new Error('busy'), { code: 'EBUSY' })
    return move(from, to)
  })
  const refused = await resetTaskChanges({ taskBinding })
  expect(refused.error).toBe('book.xlsx is open in another program. Close it, then reset again.')
  expect(git(worktree, 'status', '--porcelain')).toBe(before)

  vi.mocked(rename).mockImplementation(move)
  expect(await resetTaskChanges({ taskBinding })).toMatchObject({ ok: true })
})
