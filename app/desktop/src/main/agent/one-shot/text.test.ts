import { expect, test } from 'vitest'
import { buildAgentTextPrompt, sanitizeCommitSubject } from './text.ts'

test.each([
  ['`[Feature] Add herons`', '[Feature] Add herons'],
  ['\n\nCommit Message:  [Bugfix] Mend\r\n\r\n \n\nBody.\n\n', '[Bugfix] Mend\n\nBody.'],
  [`${'a'.repeat(499)}🦢`, 'a'.repeat(499)],
  [undefined, ''],
])('a commit message without what models put around it: %j', (text, message) => {
  expect(sanitizeCommitSubject(text)).toBe(message)
})

test('messages stand in for an empty prompt', () => {
  const messages = [
    { role: 'system', content: ' Be brief. ' },
    { role: 'user', content: ' ' },
    { role: 'user', content: 'Hi' },
  ]
  expect(buildAgentTextPrompt({ prompt: ' ', messages })).toBe('SYSTEM:\nBe brief.\n\nUSER:\nHi')
  expect(buildAgentTextPrompt({ prompt: 'Only this', messages })).toBe('Only this')
})
