import { expect, test } from 'vitest'
import { validateGitRemoteUrl, validateMemberId, validateProjectName } from './rules.ts'

test.each([
  [' M ', 'Use at least 2 characters.'],
  ['m'.repeat(80), ''],
  ['m'.repeat(81), 'Keep the project name under 80 characters.'],
])('the name %j', (name, message) => expect(validateProjectName(name)).toBe(message))

test.each([
  ['git@example.com:team/app', ''],
  [' ssh://git@example.com:2222/team/app.git ', ''],
  ['https://example.com/', 'Include the repository host and path.'],
  ['ftp://example.com/app.git', 'Use HTTPS, HTTP, SSH, or git@host:path syntax.'],
  ['git@example.com:team/app --upload-pack=x', 'Enter a valid Git URL'],
  ['our app', 'Enter a valid Git URL'],
  ['', 'Git repository URL is required.'],
])('the address %j', (address, message) => {
  const said = validateGitRemoteUrl(address)
  expect(said.slice(0, message.length || undefined)).toBe(message)
})

test.each([
  [' @Ada@Example.com', 'This member is already added.'],
  ['bob@localhost', 'Use an email address.'],
  ['bob@example.com', ''],
])('the member %j', (email, message) => expect(validateMemberId(email, ['ada@example.com'])).toBe(message))
