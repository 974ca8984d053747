import type { WorkspaceLocation } from '@quillmere/domain/workspace-records'
import { expect, test } from 'vitest'
import { clone, commitAll, createOrigin, git } from '../testing/repositories.ts'
import { fetchAllRefs, fetchOriginBranch, fetchOriginRefs } from './fetch.ts'

const here: WorkspaceLocation = { kind: 'local' }

test('whatever the settings map, a fetch changes remote-tracking refs only', async () => {
  const origin = createOrigin()
  git(origin, 'branch', 'old', 'main')
  git(origin, 'branch', 'mine', 'main')
  const checkout = clone(origin)
  git(checkout, 'checkout', '-q', '-b', 'mine')
  const mine = commitAll(checkout, 'Never pushed', { 'b.txt': '' })
  git(checkout, 'checkout', '-q', 'main')
  git(checkout, 'branch', 'local')
  git(checkout, 'tag', 'mark')
  git(checkout, 'notes', 'add', '-m', 'Remember')
  for (const kind of ['heads', 'tags', 'notes'])
    git(checkout, 'config', '--add', 'remote.origin.fetch', `+refs/${kind}/*:refs/${kind}/*`)
  for (const name of ['fetch.prune', 'fetch.pruneTags', 'remote.origin.pruneTags'])
    git(checkout, 'config', name, 'true')
  const own = () => git(checkout, 'for-each-ref', 'refs/heads', 'refs/tags', 'refs/notes')
  const before = own()
  git(origin, 'branch', '-D', 'old')
  git(origin, 'branch', 'new', 'main')

  await fetchOriginRefs({ location: here, path: checkout })
  const fetched = git(checkout, 'for-each-ref', '--format=%(refname:lstrip=3)', 'refs/remotes').split('\n')
  expect(fetched.sort()).toEqual(['HEAD', 'main', 'mine', 'new'])
  await fetchAllRefs({ location: here, path: checkout })
  await fetchOriginBranch({ location: here, path: checkout }, 'mine')
  expect(own()).toBe(before)
  expect(git(checkout, 'rev-parse', 'mine')).toBe(mine)
})

test('every remote is fetched but those that the user has left out, also after one has failed', async () => {
  const checkout = clone(createOrigin())
  for (const [name, url] of [
    ['away', '/no/such.git'],
    ['left-out', createOrigin()],
    ['upstream', createOrigin()],
  ] as const)
    git(checkout, 'remote', 'add', name, url)
  git(checkout, 'config', 'remote.left-out.skipFetchAll', 'true')
  await expect(fetchAllRefs({ location: here, path: checkout })).rejects.toThrow('/no/such.git')
  expect(git(checkout, 'for-each-ref', '--format=%(refname)', 'refs/remotes').split('\n')).toEqual([
    'refs/remotes/origin/HEAD',
    'refs/remotes/origin/main',
    'refs/remotes/upstream/main',
  ])
})

test('a tag that was moved on origin keeps no branch away, and new ones still come along', async () => {
  const origin = createOrigin()
  const checkout = clone(origin)
  const colleague = clone(origin)
  for (const path of [checkout, colleague]) git(path, 'tag', 'nightly')
  const moved = commitAll(colleague, 'Next', { 'b.txt': '' })
  for (const name of ['nightly', 'v2']) git(colleague, 'tag', '-f', name)
  git(colleague, 'push', '-q', '--tags', 'origin', 'main')
  git(checkout, 'config', 'remote.origin.tagOpt', '--tags')
  await fetchOriginRefs({ location: here, path: checkout })
  expect(git(checkout, 'rev-parse', 'origin/main', 'v2', 'nightly').split('\n')).toEqual([
    moved,
    moved,
    git(checkout, 'rev-parse', 'HEAD'),
  ])
})

test('a fetch tells of the first branches, and how many more there are', async () => {
  const origin = createOrigin()
  const checkout = clone(origin)
  for (let index = 0; index < 50; index++) git(origin, 'branch', `b${index}`, 'main')
  const lines: string[] = []
  await fetchOriginRefs({ location: here, path: checkout }, { onProgress: (line) => lines.push(line) })
  expect(lines.filter((line) => line.includes(' -> '))).toHaveLength(20)
  expect(lines.at(-1)).toBe('... and 30 more.')
})
