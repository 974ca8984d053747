import { execFileSync } from 'node:child_process'
import { rmSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { bindingOf, taskWorktree } from '../testing/bindings.ts'
import { git, writeFiles } from '../testing/repositories.ts'
import { sshMissing, startSshHost } from '../testing/sshd.ts'
import { getTaskFileDiff, limitDiffOutput } from './diff.ts'

const content = (diff: string) => diff.split('\n').filter((line) => /^[+-](?![+-])/.test(line))

const many = 'line\n'.repeat(20)

function changeFiles(worktree: string) {
  writeFiles(worktree, {
    '[id]/page.ts': 'new\n',
    ' 名 -> "x".txt': 'two\n',
    '-new.txt': '1\r\n2\n3',
    empty: '',
    binary: 'a\0',
    large: 'x'.repeat(600_000),
  })
  git(worktree, 'mv', 'old.txt', 'renamed.txt')
  git(worktree, 'mv', 'moved.txt', 'moved and changed.txt')
  writeFiles(worktree, { 'moved and changed.txt': `${many}changed\n` })
  rmSync(join(worktree, 'gone.txt'))
  symlinkSync('/etc/passwd', join(worktree, 'link'))
  symlinkSync('/etc', join(worktree, 'folder-link'))
  execFileSync('mkfifo', [join(worktree, 'pipe')])
}

const files = {
  '[id]/page.ts': 'old\n',
  // As a pattern the path above also means this one.
  'i/page.ts': 'other\n',
  ' 名 -> "x".txt': 'one\n',
  'old.txt': 'same\n',
  'moved.txt': `${many}last\n`,
  'gone.txt': 'gone\n',
}

const rows: [path: string, status: string, additions: number, deletions: number, lines: string[]][] = [
  ['/[id]/page.ts', 'modified', 1, 1, ['-old', '+new']],
  [' 名 -> "x".txt', 'modified', 1, 1, ['-one', '+two']],
  ['gone.txt', 'deleted', 0, 1, ['-gone']],
  ['renamed.txt', 'renamed', 0, 0, []],
  ['moved and changed.txt', 'renamed', 1, 1, ['-last', '+changed']],
  ['-new.txt', 'added', 3, 0, ['+1', '+2', '+3']],
  ['empty', 'added', 0, 0, []],
  ['binary', 'added', 0, 0, []],
  ['large', 'added', 1, 0, ['+Large untracked file omitted from preview (600000 bytes).']],
  ['link', 'added', 1, 0, ['+/etc/passwd']],
  ['folder-link/passwd', 'modified', 0, 0, []],
  ['pipe', 'modified', 0, 0, []],
]

test('each changed file has its own diff, and none shows what lies elsewhere', async () => {
  const { worktree, taskBinding } = taskWorktree(files)
  writeFiles(worktree, { 'i/page.ts': 'changed too\n' })
  changeFiles(worktree)
  git(worktree, 'config', 'diff.external', 'false')
  for (const [filePath, status, additions, deletions, lines] of rows) {
    const result = await getTaskFileDiff({ taskBinding, filePath })
    expect(result).toMatchObject({ ok: true, status, additions, deletions })
    expect(content(result.diff), filePath).toEqual(lines)
    expect(result.truncated).toBe(filePath === 'large')
  }
  expect((await getTaskFileDiff({ taskBinding, filePath: 'link' })).diff).toContain('new file mode 120000')
  for (const [filePath, error] of [
    [' ', 'filePath is required.'],
    ['../x', 'File path is outside the selected directory.'],
    ['/', 'File path is outside the selected directory.'],
    ['a\0b', 'Invalid file path.'],
  ])
    expect(await getTaskFileDiff({ taskBinding, filePath: filePath! })).toMatchObject({
      ok: false,
      status: 'unknown',
      error,
    })
  rmSync(join(worktree, '.git'))
  expect((await getTaskFileDiff({ taskBinding, filePath: 'empty' })).error).toBe(
    'Task worktree does not exist.',
  )
})

test.skipIf(sshMissing)('diffs of a worktree on an SSH host are the same', async () => {
  const { target } = await startSshHost({ greeting: 'Welcome' })
  const { worktree, taskBinding } = taskWorktree(files)
  changeFiles(worktree)
  const remote = bindingOf(worktree, { kind: 'ssh', target })
  for (const [filePath] of rows)
    expect(await getTaskFileDiff({ taskBinding: remote, filePath })).toEqual(
      await getTaskFileDiff({ taskBinding, filePath }),
    )
})

test('a long diff is cut after 4000 lines', () => {
  const lines = (count: number) => Array.from({ length: count }, (_, i) => `${i}\r`)
  const exact = lines(4000).join('\n')
  expect(limitDiffOutput(exact)).toEqual({ diff: exact, truncated: false })
  const { diff, truncated } = limitDiffOutput(lines(5000).join('\n'))
  expect(truncated).toBe(true)
  expect(diff.split('\n').slice(-2)).toEqual(['3999', '... diff truncated after 4000 lines ...'])
  expect(diff.split('\n')).toHaveLength(4001)
})
