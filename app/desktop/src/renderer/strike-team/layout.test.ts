import { expect, test } from 'vitest'
import { selectStrikeTeamLayout } from './layout.ts'

test.each([
  [1408, 848, '4x3'],
  [1000, 800, '3x4'],
  [600, 1000, '2x7'],
  [2400, 700, '6x2'],
  [0, 0, '6x2'],
])('a board of %d by %d px is laid out as %s', (width, height, id) => {
  expect(selectStrikeTeamLayout(width, height).id).toBe(id)
})
