import { execFileSync } from 'node:child_process'
import { appendFileSync, existsSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { expect, test } from 'vitest'
import {
  clone,
  commitAll,
  createOrigin,
  emptyOrigin,
  git,
  testFolder,
} from '../workspace/testing/repositories.ts'
import { listProjectWiki, readProjectWikiAsset, readProjectWikiFile } from './project-wiki.ts'

const wiki = (files: Record<string, string>) =>
  Object.fromEntries(Object.entries(files).map(([path, text]) => [`.quillmere/wiki/${path}`, text]))

function makeProject(files: Record<string, string>) {
  const origin = createOrigin({ 'a.txt': '', ...wiki(files) })
  const project = { projectId: 'p1', projectName: 'My wiki / 1', repositoryUrl: origin }
  return {
    origin,
    project,
    list: (more: object = {}) => listProjectWiki({ ...project, ...more }),
    read: (filePath: string, more: object = {}) =>
      readProjectWikiFile({ ...project, branch: 'main', filePath, ...more }),
    asset: (filePath: string, more: object = {}) =>
      readProjectWikiAsset({ ...project, branch: 'main', filePath, ...more }),
  }
}

test('the documents of any branch are listed and read as the last fetch has them', async () => {
  const { origin, list, read } = makeProject({
    'design/设计 "一".html': '<p>一</p>',
    'rules.md': 'own rules',
    'index.html': 'home',
    'assets/styles/wiki.css': '',
  })
  // Both requests find no bare clone of the repository, and both try to create it.
  const [first] = await Promise.all([list(), list()])
  expect(first).toMatchObject({ ok: true, branches: ['origin/main'], selectedBranch: 'origin/main' })
  expect(first.entries).toEqual([
    { name: 'design', path: 'design', absolutePath: '.quillmere/wiki/design', type: 'directory', depth: 0 },
    {
      name: '设计 "一".html',
      path: 'design/设计 "一".html',
      absolutePath: '.quillmere/wiki/design/设计 "一".html',
      type: 'file',
      depth: 1,
      version: expect.any(String),
    },
    {
      name: 'index.html',
      path: 'index.html',
      absolutePath: '.quillmere/wiki/index.html',
      type: 'file',
      depth: 0,
      version: expect.any(String),
    },
  ])
  expect(basename(first.repositoryPath!)).toMatch(/^My-wiki-1-[\da-f]{16}\.git$/)
  const { revision } = first
  expect(await read(first.entries[1]!.path, { revision })).toMatchObject({
    ok: true,
    content: '<p>一</p>',
    sizeBytes: 10,
    branch: 'origin/main',
    revision,
  })

  const other = clone(origin)
  const moved = commitAll(other, 'More', wiki({ 'new.md': 'new' }))
  git(other, 'push', '-q', 'origin', 'main', 'main:feature/x')
  expect((await list()).revision).toBe(revision)
  expect(await list({ refresh: true, branch: 'refs/remotes/origin/feature/x' })).toMatchObject({
    revision: moved,
    branches: ['origin/feature/x', 'origin/main'],
    selectedBranch: 'origin/feature/x',
  })
  expect(await read('new.md', { revision })).toMatchObject({
    ok: false,
    error: 'The WIKI revision changed. Refresh the document and try again.',
  })

  // If the branch was deleted, no other branch is shown in its place. Without the remote, all fetched documents can
  // still be read.
  git(other, 'push', '-q', 'origin', ':feature/x')
  const gone = await list({ refresh: true, branch: 'feature/x' })
  expect(gone).toMatchObject({
    ok: false,
    needsBranchSelection: true,
    branches: ['origin/main'],
    entries: [],
  })
  rmSync(origin, { recursive: true })
  expect((await list({ refresh: true })).error).toBe(
    `Unable to list project wiki: '${origin}' does not appear to be a git repository`,
  )
  expect(await list()).toMatchObject({ ok: true, revision: moved })
})

test('a shared file says when it has changed, and under Git LFS it is fetched from there', async () => {
  const { origin, list, asset } = makeProject({ 'assets/a.png': 'old' })
  const { assets, entries } = await list()
  expect([Object.keys(assets!), entries]).toEqual([['assets/a.png'], []])
  const other = clone(origin)
  git(other, 'lfs', 'install', '--local')
  const png = 'png'.repeat(999)
  commitAll(other, 'LFS', { '.gitattributes': '*.png filter=lfs\n', ...wiki({ 'assets/a.png': png }) })
  git(other, 'push', '-q', 'origin', 'main')
  expect((await list({ refresh: true })).assets).not.toEqual(assets)
  const away = `${origin}.away`
  renameSync(origin, away)
  expect(await asset('assets/a.png')).toMatchObject({ ok: false, contentBase64: '' })
  renameSync(away, origin)
  expect(await asset('assets/a.png')).toMatchObject({ ok: true, contentBase64: btoa(png), sizeBytes: 2997 })
})

test('a repository without a wiki, and one without a branch to begin with', async () => {
  expect(await makeProject({}).list()).toMatchObject({ ok: true, entries: [] })
  const repositoryUrl = emptyOrigin()
  const empty = { projectId: '!', projectName: ' ', repositoryUrl }
  expect(await listProjectWiki(empty)).toMatchObject({ needsBranchSelection: true, branches: [] })
  const seed = clone(repositoryUrl)
  commitAll(seed, 'First', { a: '' })
  git(seed, 'push', '-q', 'origin', 'HEAD:trunk')
  expect(await listProjectWiki(empty)).toMatchObject({
    needsBranchSelection: true,
    branches: ['origin/trunk'],
  })
})

test('every document that is listed can be read, many at once', async () => {
  const names = [
    'a\\b.md',
    ' two\nlines.md ',
    'c/d.md',
    ...Array.from({ length: 20 }, (_, index) => `${index}.md`),
  ]
  const contentOf = (name: string) => (name === '0.md' ? '' : `${name} `.repeat(9000))
  const { list, read } = makeProject(Object.fromEntries(names.map((name) => [name, contentOf(name)])))
  const { entries, revision } = await list()
  const files = entries.filter(({ type }) => type === 'file')
  expect(files.length).toBe(names.length)
  const contents = await Promise.all(files.map(({ path }) => read(path, { revision })))
  expect(contents.map(({ content }) => content)).toEqual(files.map(({ path }) => contentOf(path)))
})

test('what cannot be read says why', async () => {
  const big = 'x'.repeat(1024 ** 2 + 1)
  const { list, read, asset } = makeProject({
    'big.md': big,
    'big.html': big,
    bin: 'a\0',
    'design/a.PNG': 'png',
    'assets/big.png': big.repeat(4),
    'assets/a.exe': '',
  })
  await list()
  for (const [answer, expected] of [
    [read('big.md'), { sizeBytes: big.length, error: 'Wiki file is larger than 1.0 MB.' }],
    [read('bin'), { binary: true, sizeBytes: 2, error: 'Binary files cannot be previewed as text.' }],
    [read('rules.md'), { error: 'Wiki rules are built into Quillmere.' }],
    [read('a.md', { branch: 'other' }), { error: 'Branch origin/other was not found.' }],
    [read('a.md', { branch: ' ' }), { error: 'Branch is required.' }],
    [read('a.md', { projectId: ' ' }), { error: 'projectId is required.' }],
    [read('assets'), { ok: false }],
    [asset('assets/a.exe'), { error: 'Unsupported WIKI asset type.' }],
    [asset('assets/big.png'), { sizeBytes: big.length * 4, error: 'WIKI asset is larger than 4.0 MB.' }],
    [asset('assets/none.png'), { ok: false, mimeType: 'image/png' }],
  ] as const)
    expect(await answer).toMatchObject({ ok: false, ...expected })
  expect(await read('big.html')).toMatchObject({ ok: true, sizeBytes: big.length })
  expect(await asset('design/a.PNG')).toMatchObject({
    ok: true,
    contentBase64: btoa('png'),
    mimeType: 'image/png',
  })
  for (const outside of [read('../a.txt'), asset('../a.png')])
    await expect(outside).rejects.toThrow('Invalid wiki file path.')
})

test('settings and hooks that somebody left in the cache do not run at the next fetch', async () => {
  const { list, origin } = makeProject({ 'a.md': '' })
  const cache = (await list()).repositoryPath!
  git(origin, 'branch', 'new', 'main')
  const trap = join(testFolder, 'trapped')
  execFileSync('git', [
    '--git-dir',
    cache,
    'config',
    'remote.origin.uploadpack',
    `touch ${trap}; git-upload-pack`,
  ])
  appendFileSync(join(cache, 'config'), `[core]\n\tfsmonitor = touch ${trap}\n`)
  git(cache, 'init', '-q', '--bare')
  for (const hook of ['reference-transaction', 'post-update'])
    writeFileSync(join(cache, 'hooks', hook), `#!/bin/sh\ntouch ${trap}\n`, { mode: 0o755 })
  expect(await list({ refresh: true })).toMatchObject({ ok: true })
  expect(existsSync(trap)).toBe(false)
})
