import { expect, test } from 'vitest'
import { repositoryDirectoryName, safePathSegment } from './input.ts'

test.each([
  ['https://example.com/team/Web App.git?x=1', 'Web-App'],
  ['git@example.com:app.GIT', 'app'],
  ['C:\\repos\\app.git\\', 'app'],
  ['https://example.com/team/app/..', 'My-Project'],
  ['', 'My-Project'],
])('the clone of %j is called %j', (url, name) => {
  expect(repositoryDirectoryName(url, 'My Project')).toBe(name)
  expect(repositoryDirectoryName('', '日本')).toBe('repository')
})

test('a task names one folder', () => {
  expect(['tsk 42/a', '..', ' -日本- ', 'a.b_c'].map(safePathSegment)).toEqual([
    'tsk-42-a',
    'item',
    'item',
    'a.b_c',
  ])
})
