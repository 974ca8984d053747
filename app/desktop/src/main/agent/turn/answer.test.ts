import { expect, test } from 'vitest'
import { AgentAnswer } from './answer.ts'

test('messages of an answer stand in paragraphs of their own', () => {
  const answer = new AgentAnswer()
  answer.appendDelta('One ', 'a')
  answer.appendDelta('two.', 'a')
  expect(answer.appendCompleted('One two.', 'a')).toBe('')
  expect(answer.appendDelta('Three.\n', 'b')).toBe('\n\nThree.\n')
  answer.markCompleted('b')
  expect(answer.appendDelta('Four', undefined)).toBe('\nFour')
  expect(answer.appendDelta('.', undefined)).toBe('.')
  expect(answer.appendCompleted('Five.', 'c')).toBe('\n\nFive.')
  expect(answer.final).toBe('One two.\n\nThree.\n\nFour.\n\nFive.')
  expect(answer.lastMessage).toBe('Five.')
})

test('what broke off is shown, and no part of the answer in the end', () => {
  const answer = new AgentAnswer()
  answer.appendDelta('One.', 'a')
  answer.markCompleted('a')
  answer.appendDelta('Half a\n\n', 'b')
  answer.markInterrupted()
  expect(answer.appendDelta('Whole.', 'c')).toBe('Whole.')
  expect(answer.final).toBe('One.\n\nWhole.')
})
