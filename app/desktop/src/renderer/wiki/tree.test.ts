import type { Project } from '@quillmere/domain/cloud-records'
import type { ProjectWikiListing, WikiEntry } from '@quillmere/domain/wiki-records'
import { expect, test } from 'vitest'
import { findWikiProject, mergeWikiProjects } from './projects.ts'
import {
  applyProjectWikiResult,
  emptyProjectWikiState,
  topLevelWikiDirectories,
  treeEntries,
  visibleEntries,
} from './tree.ts'

const entry = (path: string): WikiEntry => ({
  name: path.split('/').at(-1)!,
  path,
  absolutePath: '',
  type: path.includes('.') ? 'file' : 'directory',
  depth: path.split('/').length - 1,
})
const entries = ['design', 'design/a', 'design/a/b.html', 'design/c.html', 'home.md'].map(entry)

test('a tree begins with the rules and shows what lies in open folders', () => {
  const all = treeEntries({ ...emptyProjectWikiState, entries: [entry('rules.md'), ...entries] })
  const shown = (...open: string[]) =>
    visibleEntries(all, (folder) => open.includes(folder)).map(({ path }) => path)
  expect(shown('design/a')).toEqual(['rules.md', 'design', 'home.md'])
  expect(shown('design')).toEqual(['rules.md', 'design', 'design/a', 'design/c.html', 'home.md'])
  expect(topLevelWikiDirectories([entry('worklog/x.md'), ...entries])).toEqual(['design', 'worklog'])
})

test('a failed refresh keeps the documents, a missing branch does not', () => {
  const listing: ProjectWikiListing = {
    ok: true,
    rootPath: '',
    repositoryPath: '/cache',
    revision: 'r1',
    branches: ['origin/main'],
    selectedBranch: 'origin/main',
    entries,
  }
  const asked = { branch: '', refresh: false }
  const state = applyProjectWikiResult(emptyProjectWikiState, listing, asked)
  expect(state).toMatchObject({
    entries,
    revision: 'r1',
    selectedBranch: 'origin/main',
    loaded: true,
    error: '',
  })
  const failed = { ok: false, rootPath: '', branches: [], entries: [], error: 'offline' }
  expect(applyProjectWikiResult(state, failed, { branch: 'origin/main', refresh: true })).toEqual({
    ...state,
    error: 'offline',
  })
  expect(applyProjectWikiResult(state, failed, { branch: 'origin/x', refresh: false })).toMatchObject({
    entries: [],
    selectedBranch: 'origin/x',
  })
  const gone = { ...failed, branches: ['origin/dev'], needsBranchSelection: true }
  expect(applyProjectWikiResult(state, gone, { branch: 'origin/main', refresh: true })).toMatchObject({
    entries: [],
    revision: '',
    branches: ['origin/dev'],
    selectedBranch: '',
  })
})

test('projects are merged by id, and found as people write them', () => {
  const project = (id: string, more: object = {}) => ({ id, name: id.toUpperCase(), ...more }) as Project
  const merged = mergeWikiProjects(
    [project('a'), project('b'), project('d', { isArchived: true })],
    [project('b', { name: 'New' }), project('c'), project('c'), project('a', { isDestroyed: true })],
  )
  expect(merged.map(({ name }) => name)).toEqual(['New', 'D', 'C'])
  const named = [project('1', { name: 'web' }), project('2', { name: 'Web' }), project('web')]
  expect(['web', 'Web', 'WEB', 'x'].map((text) => findWikiProject(named, text)?.id)).toEqual([
    'web',
    '2',
    'web',
    undefined,
  ])
})
