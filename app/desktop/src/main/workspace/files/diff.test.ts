import { execFileSync, spawnSync } from 'node:child_process'
import { readdirSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { commitTaskWorkspace, prepareTaskCommit } from '../branch/commit.ts'
import { getTaskGitInfo } from '../git/info.ts'
import { bindingOf, taskWorktree } from '../testing/bindings.ts'
import { commitAll, git, writeFiles } from '../testing/repositories.ts'
import { sshMissing, startSshHost } from '../testing/sshd.ts'
import { getTaskFileDiff, limitDiffOutput } from './diff.ts'
import { readTaskTextFile } from './preview.ts'

afterEach(() => vi.unstubAllEnvs())

const lfsMissing = spawnSync('git', ['lfs', 'version']).status !== 0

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
  // If Git treated `[id]/page.ts` as a pattern, it would also match this path.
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

test('what is committed is compared with the source branch', async () => {
  const { worktree, taskBinding } = taskWorktree({
    'a.txt': 'one\n',
    'old.txt': `${many}last\n`,
    'b.txt': 'b\n',
  })
  writeFiles(worktree, { 'a.txt': 'two\n' })
  git(worktree, 'mv', 'old.txt', 'new.txt')
  writeFiles(worktree, { 'new.txt': many })
  commitAll(worktree, 'Work')
  commitAll(worktree, 'More', { 'a.txt': 'three\n' })
  const { baseBranch } = taskBinding
  const diffOf = async (filePath: string) => {
    const { diff, ...facts } = await getTaskFileDiff({ taskBinding, filePath })
    return [facts, content(diff)]
  }
  const facts = { ok: true, comparedWith: baseBranch, truncated: false }
  expect(await diffOf('a.txt')).toEqual([
    { ...facts, filePath: 'a.txt', status: 'modified', additions: 1, deletions: 1 },
    ['-one', '+three'],
  ])
  expect(await diffOf('new.txt')).toEqual([
    { ...facts, filePath: 'new.txt', status: 'renamed', additions: 0, deletions: 1 },
    ['-last'],
  ])
  expect((await getTaskFileDiff({ taskBinding, filePath: 'b.txt' })).diff).toBe(
    'Everything in b.txt is committed and in main.',
  )
})

test('what is too large or lies elsewhere is named, not compared', async () => {
  const line = `${'x'.repeat(99)}\n`
  const { worktree, taskBinding } = taskWorktree({
    'table.csv': line.repeat(60_000),
    'notebook.ipynb': `{"picture":"${'a'.repeat(1e6)}"}\n`,
    'small.bin': 'a\0',
  })
  const diffOf = async (filePath: string) => getTaskFileDiff({ taskBinding, filePath })
  writeFiles(worktree, {
    'table.csv': line.repeat(70_000),
    'notebook.ipynb': `{"picture":"${'b'.repeat(1e6)}"}\n`,
    'small.bin': 'b\0',
  })
  expect(await diffOf('table.csv')).toMatchObject({ status: 'modified', diff: 'Too large to compare' })
  expect((await diffOf('small.bin')).diff).toMatch(/^Binary files .* differ$/m)
  const notebook = await diffOf('notebook.ipynb')
  expect(content(notebook.diff).map((text) => [text.slice(0, 14), text.length])).toEqual([
    ['-{"picture":"a', 5004],
    ['+{"picture":"b', 5004],
  ])
  expect(notebook).toMatchObject({ additions: 1, deletions: 1, truncated: true })
})

test.skipIf(lfsMissing)('looking at files of Git LFS stores no copy of them', async () => {
  const { worktree, taskBinding } = taskWorktree({ 'a.txt': 'a\n' })
  git(worktree, 'lfs', 'install', '--local')
  commitAll(worktree, 'Model', {
    '.gitattributes': '*.model filter=lfs diff=lfs merge=lfs -text\n',
    'a.model': 'one',
    'unchanged.model': '1',
  })
  const store = join(git(worktree, 'rev-parse', '--path-format=absolute', '--git-common-dir'), 'lfs/objects')
  const before = readdirSync(store, { recursive: true })
  expect(before).not.toHaveLength(0)
  writeFiles(worktree, { 'a.model': 'two', 'a.txt': 'b\n' })
  // Git runs the LFS filter on files that were written in the same second as the commit. Set another time to avoid
  // that.
  utimesSync(join(worktree, 'a.model'), 2e9, 2e9)
  const { changedFiles } = await getTaskGitInfo({ taskBinding })
  expect(changedFiles.map(({ path, additions }) => [path, additions])).toEqual([
    ['a.model', 0],
    ['a.txt', 1],
  ])
  const diff = await getTaskFileDiff({ taskBinding, filePath: 'a.model' })
  expect(diff).toMatchObject({ ok: true, status: 'modified', diff: 'Stored with Git LFS' })
  expect(readdirSync(store, { recursive: true })).toEqual(before)
  expect(await commitTaskWorkspace({ taskBinding, message: 'Work' })).toMatchObject({ ok: true })
  expect(git(worktree, 'status', '--porcelain')).toBe('')
  // The LFS file has a new modification time and the same content. It counts as changed until the filter has compared
  // it, when a commit is prepared.
  utimesSync(join(worktree, 'a.model'), 1, 1)
  expect((await prepareTaskCommit({ taskBinding })).error).toMatch(/^No changes to commit\./)
  expect((await getTaskGitInfo({ taskBinding })).changedFiles).toEqual([])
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

test('in China old files are readable, also beside new lines', async () => {
  const { worktree, taskBinding } = taskWorktree()
  const old = Buffer.from([0xd6, 0xd0, 0x0a])
  for (const name of ['a.c', 'b.c']) writeFileSync(join(worktree, name), old)
  commitAll(worktree, 'Old')
  writeFiles(worktree, { 'a.c': '中\n' })
  writeFileSync(join(worktree, 'new.c'), old)
  const shown = async (filePath: string) => (await getTaskFileDiff({ taskBinding, filePath })).diff
  vi.stubEnv('LANG', 'fr_FR.UTF-8')
  expect(await shown('a.c')).toContain('-\ufffd\ufffd\n+中')
  vi.stubEnv('LANG', 'zh_CN.UTF-8')
  expect(await shown('a.c')).toContain('-中\n+中')
  expect(await shown('new.c')).toContain('+中')
  expect(await readTaskTextFile({ taskBinding, filePath: 'b.c' })).toMatchObject({ content: '中\n' })
})

test('a long diff is cut after 4000 lines', () => {
  const lines = (count: number) => Array.from({ length: count }, (_, i) => `${i}\r`)
  const exact = lines(4000).join('\n')
  expect(limitDiffOutput(exact)).toEqual({ diff: exact, truncated: false })
  const { diff, truncated } = limitDiffOutput(lines(5000).join('\n'))
  expect(truncated).toBe(true)
  expect(diff.split('\n').slice(-2)).toEqual(['3999', '... diff truncated after 4000 lines ...'])
  expect(diff.split('\n')).toHaveLength(4001)
  const wide = limitDiffOutput(`${'x'.repeat(4999)}\n`.repeat(1000))
  expect(wide.diff).toMatch(/x\n\.\.\. diff truncated after 2 MB \.\.\.$/)
  expect(wide.diff.length).toBeLessThan(2_000_100)
})
