import { expect, test } from 'vitest'
import {
  compareWikiEntries,
  formatWikiByteCount,
  isVisibleWikiEntry,
  normalizeProjectWikiBranch,
  normalizeWikiRelativePath,
} from './wiki-paths.ts'

test('a wiki path stays below its root', () => {
  expect(normalizeWikiRelativePath(' \\.quillmere\\wiki\\design//a.html ')).toBe('design/a.html')
  expect(() => normalizeWikiRelativePath('/')).toThrow('Wiki file path is required.')
  for (const path of ['a/../b', './a', 'a\0'])
    expect(() => normalizeWikiRelativePath(path)).toThrow(/^Invalid/)
})

test('entries come in the order of a tree, without resources and the reserved rules', () => {
  const file = (path: string) => ({ path, type: 'file' as const })
  const folder = (path: string) => ({ path, type: 'directory' as const })
  const entries = [
    file('index.html'),
    folder('worklog'),
    file('design/rules.md'),
    folder('design/a'),
    file('rules.md'),
    file('design/a.html'),
    folder('assets'),
    file('assets/styles/wiki.css'),
    folder('design'),
    file('design/a/z.html'),
  ]
  expect(
    entries
      .filter(isVisibleWikiEntry)
      .sort(compareWikiEntries)
      .map(({ path }) => path),
  ).toEqual([
    'design',
    'design/a',
    'design/a/z.html',
    'design/a.html',
    'design/rules.md',
    'worklog',
    'index.html',
  ])
})

test('sizes are short', () => {
  expect([1000, 1500, 1024 ** 2, 4 * 1024 ** 2].map(formatWikiByteCount)).toEqual([
    '1000 B',
    '2 KB',
    '1.0 MB',
    '4.0 MB',
  ])
})

test('a branch has one name, however it is written', () => {
  for (const name of ['main', 'origin/main', 'remotes/origin/main', ' refs/remotes/origin/main '])
    expect(normalizeProjectWikiBranch(name)).toBe('origin/main')
})
