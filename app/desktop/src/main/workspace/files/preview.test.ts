import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, rmSync, symlinkSync, truncateSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { Caller } from '../../../bridge/contract.ts'
import type { DesktopHost } from '../../../host/desktop-host.ts'
import { bindingOf, taskWorktree } from '../testing/bindings.ts'
import { writeFiles } from '../testing/repositories.ts'
import {
  listTaskFiles,
  looksLikeBinary,
  readTaskImageFile,
  readTaskTextFile,
  saveTaskFileAs,
} from './preview.ts'

test('a large folder is shown page by page, folders first', async () => {
  const { worktree, taskBinding } = taskWorktree()
  const names = Array.from({ length: 1200 }, (_, i) => `f${String(i).padStart(4, '0')}`)
  writeFiles(worktree, Object.fromEntries(names.map((name) => [`many/${name}`, ''])))
  mkdirSync(join(worktree, 'many/z'))
  symlinkSync('/etc', join(worktree, 'many/a-link'))
  const list = (input: object) => listTaskFiles({ taskBinding, directoryPath: 'many', ...input })

  const first = await list({})
  expect(first).toMatchObject({ ok: true, directoryPath: 'many', totalEntries: 1202, nextCursor: 500 })
  expect(first.entries.slice(0, 2)).toEqual([
    { name: 'z', path: 'many/z', absolutePath: join(worktree, 'many/z'), type: 'directory' },
    { name: 'f0000', path: 'many/f0000', absolutePath: join(worktree, 'many/f0000'), type: 'file' },
  ])
  const last = await list({ cursor: 1000.9, limit: 5000 })
  expect(last.entries).toHaveLength(202)
  expect(last.entries.at(-1)).toMatchObject({ name: 'a-link', type: 'symlink' })
  expect(last.nextCursor).toBeUndefined()
  expect((await list({ limit: 0 })).entries).toHaveLength(1)
  expect((await listTaskFiles({ taskBinding })).entries.map(({ name }) => name)).toEqual([
    'many',
    '.git',
    'a.txt',
  ])
})

test('previews keep to their limits', async () => {
  const { worktree, taskBinding } = taskWorktree()
  writeFiles(worktree, { 'a.txt': 'é\n', 'photo.JPG': 'jpg', 'x.constructor': '', zero: 'a\0', big: '' })
  truncateSync(join(worktree, 'big'), 1024 ** 2 + 1)
  const text = (filePath: string, maxBytes?: number) => readTaskTextFile({ taskBinding, filePath, maxBytes })
  const image = (filePath: string) => readTaskImageFile({ taskBinding, filePath })
  expect(await text('/a.txt')).toEqual({
    ok: true,
    filePath: 'a.txt',
    absolutePath: join(worktree, 'a.txt'),
    content: 'é\n',
    sizeBytes: 3,
    encoding: 'utf8',
  })
  for (const missing of ['none.txt', 'a.txt/none'])
    expect(await text(missing)).toMatchObject({ error: 'This path does not exist.' })
  expect(await text('big')).toMatchObject({ error: 'File is larger than 1.0 MB.', sizeBytes: 1024 ** 2 + 1 })
  expect(await text('big', 2048)).toMatchObject({ error: 'File is larger than 2.0 KB.' })
  expect(await text('zero')).toMatchObject({
    ok: false,
    error: 'Binary files cannot be previewed as text.',
    binary: true,
    sizeBytes: 2,
  })
  expect(await image('photo.JPG')).toMatchObject({
    ok: true,
    dataUrl: 'data:image/jpeg;base64,anBn',
    sizeBytes: 3,
  })
  for (const name of ['none.svg', 'x.constructor', 'zero'])
    expect((await image(name)).error).toBe('Only PNG, JPEG, WebP, and GIF images can be previewed.')
  expect(looksLikeBinary(new Uint8Array(100).fill(27, 0, 10).fill(65, 10))).toBe(false)
  expect(looksLikeBinary(new Uint8Array(100).fill(27, 0, 11).fill(65, 11))).toBe(true)
})

test('a file is found by its absolute path, also behind a link, and can be saved elsewhere', async () => {
  const { worktree, taskBinding } = taskWorktree()
  const [link, target] = [`${worktree}-link`, `${worktree}-copy`]
  symlinkSync(worktree, link)
  const linked = { ...taskBinding, repoPath: link, worktreePath: link }
  for (const [binding, filePath] of [
    [taskBinding, join(worktree, 'a.txt')],
    [linked, join(worktree, 'a.txt')],
    [linked, join(link, 'a.txt')],
  ] as const)
    expect(await readTaskTextFile({ taskBinding: binding, filePath })).toMatchObject({ filePath: 'a.txt' })

  const save = (filePath: string, chosen: string | null) => {
    const host = { chooseSaveTarget: async () => chosen } as unknown as DesktopHost
    return saveTaskFileAs(host, {} as Caller, { taskBinding, filePath })
  }
  expect([await save('a.txt', null), existsSync(target)]).toEqual([false, false])
  expect(await save('a.txt', target)).toBe(true)
  expect(readFileSync(target)).toEqual(readFileSync(join(worktree, 'a.txt')))
  symlinkSync('/etc/passwd', join(worktree, 'passwd'))
  await expect(save('passwd', target)).rejects.toThrow('outside')
})

test('nothing outside the worktree is listed or read', async () => {
  const { worktree, taskBinding } = taskWorktree()
  const outside = 'File path is outside the selected directory.'
  symlinkSync('/etc', join(worktree, 'etc'))
  symlinkSync('/etc/passwd', join(worktree, 'passwd.png'))
  symlinkSync('a.txt', join(worktree, 'inside'))
  execFileSync('mkfifo', [join(worktree, 'pipe')])
  const read = async (filePath: string, binding = taskBinding) =>
    (await readTaskTextFile({ taskBinding: binding, filePath })).error
  for (const [path, error] of [
    ['etc/passwd', outside],
    ['passwd.png', outside],
    ['../../a.txt', outside],
    ['', 'filePath is required.'],
    ['a\0', 'Invalid file path.'],
    ['pipe', 'Path is not a regular file.'],
    ['inside', undefined],
  ])
    expect(await read(path!), path).toBe(error)
  expect((await readTaskImageFile({ taskBinding, filePath: 'passwd.png' })).error).toBe(outside)
  expect(await listTaskFiles({ taskBinding, directoryPath: 'etc' })).toMatchObject({
    error: outside,
    entries: [],
  })
  expect((await listTaskFiles({ taskBinding, directoryPath: 'a.txt' })).error).toBe(
    'Path is not a directory.',
  )

  const remote = bindingOf(worktree, { kind: 'ssh', target: 'nowhere' })
  expect(await read('a.txt', remote)).toBe('Files panel is available for local workspaces first.')
  rmSync(join(worktree, '.git'))
  expect(await read('a.txt')).toBe('Selected directory does not exist.')
})
