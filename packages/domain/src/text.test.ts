import { expect, test } from 'vitest'
import { pathSegment } from './path-segment.ts'
import { cutText, wellFormed } from './text.ts'

test('a cut never leaves half a character', () => {
  expect(cutText('ab😀', 3)).toBe('ab')
  expect(cutText('ab😀', 4)).toBe('ab😀')
  expect(cutText('ab😀c', 4)).toBe('ab😀')
})

test('half a character is replaced, a whole one stays', () => {
  expect(wellFormed('a\ud83d b 😀')).toBe('a\ufffd b 😀')
})

test.each([
  [' a b//c ', 'a_b_c'],
  ['..', 'none'],
  ['.', 'none'],
  ['', 'none'],
  [undefined, 'none'],
  ['../x', '.._x'],
  ['x'.repeat(200), 'x'.repeat(160)],
])('%j names the folder %j', (value, expected) => {
  expect(pathSegment(value, { others: '=', fallback: 'none' })).toBe(expected)
})
