import { expect, test } from 'vitest'
import type { ContextResumeMessage } from './agent-turn.ts'
import { createContextResume, normalizeContextResumeMessages } from './context-resume.ts'

const message = (body: string, role = 'user') => ({ role, author: '', body }) as ContextResumeMessage
const lengths = (messages: ContextResumeMessage[]) =>
  normalizeContextResumeMessages(messages).map(({ body }) => body.length)

test('the newest messages are kept, as far as there is room', () => {
  const long = Array.from({ length: 8 }, () => message('x'.repeat(9000)))
  expect(lengths(long)).toEqual([2000, 3000, 3000, 3000, 3000, 3000, 3000])
  expect(normalizeContextResumeMessages(long, false)).toHaveLength(6)
  const many = Array.from({ length: 20 }, (_, n) => message(`m${n}`))
  many.splice(15, 0, message('no', 'tool'), message(' '))
  expect(normalizeContextResumeMessages(many).map(({ body }) => body)).toEqual(
    Array.from({ length: 12 }, (_, n) => `m${n + 8}`),
  )
  expect(lengths([message(`${'x'.repeat(2999)}😀`)])).toEqual([2999])
})

test('a resume says what it leaves out, and there is none without a message', () => {
  const resumeOf = (count: number, length: number) =>
    createContextResume(Array.from({ length: count }, () => message('x'.repeat(length))))
  expect(resumeOf(15, 1)).toMatchObject({ truncated: true, totalMessages: 15, selectedMessages: 12 })
  expect(resumeOf(8, 3000)).toMatchObject({ truncated: true, totalCharacters: 20_000 })
  expect(resumeOf(2, 5)).toMatchObject({ truncated: false, totalCharacters: 10 })
  expect(resumeOf(0, 0)).toBeUndefined()
})
