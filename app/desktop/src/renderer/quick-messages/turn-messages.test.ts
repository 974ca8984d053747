import { expect, test } from 'vitest'
import { saysFailure } from '../conversation/new-messages.ts'
import { createMessage } from './records.ts'
import { answered, failed, STOPPED, shownParts } from './turn-messages.ts'

test.each([
  ['a failure after half an answer', 'Half.', 'Wrong key.', ['assistant Half.', 'failure Wrong key.']],
  ['a failure without an answer', '', 'Wrong key.', ['failure Wrong key.']],
  ['a stop', 'Half.', STOPPED, ['assistant Half.', `system ${STOPPED}`]],
])('%s is not shown as what the agent said', (_, body, error, expected) => {
  const answer = createMessage({ id: '1', conversationId: '1', role: 'assistant', author: 'Quillmere', body })
  const parts = shownParts(answered(answer, failed(error)))
  expect(parts.map((part) => `${saysFailure(part) ? 'failure' : part.role} ${part.body}`)).toEqual(expected)
})
