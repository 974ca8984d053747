import { expect, test } from 'vitest'
import { checkedRepositoryUrl, normalizeRepositoryUrl } from './repository-url.ts'

test.each([
  ['git@Example.com:Team/App.git', 'example.com/team/app'],
  ['ssh://git@example.com/team/app/', 'example.com/team/app'],
  ['ssh://git@example.com:2222/team/app', 'example.com/2222/team/app'],
  ['https://me:secret@example.com:8443/team/app.GIT?x=1#y', 'example.com/team/app'],
  ['/srv/git/App.git', '/srv/git/app'],
  ['other@example.com:team/app.git', 'other@example.com:team/app'],
])('%s compares as %s', (url, form) => {
  expect(normalizeRepositoryUrl(url)).toBe(form)
})

test('an address that Git would take for something else is refused', () => {
  for (const url of ['--upload-pack=touch x', ' -x', 'https://a/b\nc', 'a\0b', ' fd::17'])
    expect(() => checkedRepositoryUrl(url)).toThrow('Repository URL contains unsupported characters.')
  expect(checkedRepositoryUrl(' /srv/my repository ')).toBe('/srv/my repository')
  expect(checkedRepositoryUrl('codecommit::eu://app')).toBe('codecommit::eu://app')
})
