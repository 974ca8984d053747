import { expect, test } from 'vitest'
import { checkedRepositoryUrl, normalizeRepositoryUrl } from './repository-url.ts'

test.each([
  ['git@Example.com:Team/App.git', 'example.com/team/app'],
  ['ssh://git@example.com/team/app/', 'example.com/team/app'],
  ['ssh://git@example.com:2222/team/app', 'example.com/team/app'],
  ['https://me:secret@example.com:8443/team/app.GIT?x=1#y', 'example.com/team/app'],
  ['/srv/git/App.git', '/srv/git/app'],
  ['other@example.com:team/app.git', 'example.com/team/app'],
  ['work:team/app.git', 'work/team/app'],
  ['ssh://git@ssh.example.com:443/team/app', 'example.com/team/app'],
  ['C:/code/App.git', 'c:/code/app'],
  ['C:\\code\\App.git', 'c:/code/app'],
  ['\\\\server\\code\\app', '//server/code/app'],
  ['codecommit::eu://app', 'codecommit::eu://app'],
  // Different URLs that the same service has for one repository.
  ['https://me@dev.azure.com/org/My%20Project/_git/app', 'dev.azure.com/org/my project/app'],
  ['git@ssh.dev.azure.com:v3/org/My%20Project/app', 'dev.azure.com/org/my project/app'],
  ['https://dev.azure.com/org/_git/app', 'dev.azure.com/org/app/app'],
  ['https://git.example.com/scm/~ann/app.git', 'git.example.com/~ann/app'],
  ['ssh://git@git.example.com:7999/~ann/app.git', 'git.example.com/~ann/app'],
  ['https://org.visualstudio.com/DefaultCollection/app/_git/app', 'dev.azure.com/org/app/app'],
])('%s compares as %s', (url, form) => {
  expect(normalizeRepositoryUrl(url)).toBe(form)
})

test('an address that Git would take for something else is refused', () => {
  for (const url of ['--upload-pack=touch x', ' -x', 'https://a/b\nc', 'a\0b', ' fd::17'])
    expect(() => checkedRepositoryUrl(url)).toThrow('Repository URL contains unsupported characters.')
  expect(checkedRepositoryUrl(' /srv/my repository ')).toBe('/srv/my repository')
  expect(checkedRepositoryUrl('codecommit::eu://app')).toBe('codecommit::eu://app')
})
