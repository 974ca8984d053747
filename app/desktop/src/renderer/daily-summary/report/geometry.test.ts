import { expect, test } from 'vitest'
import { createDonutArcs, createTrend } from './geometry.ts'

const point = (taskCount: number, commitCount = 0) => ({
  ...{ startIso: '', endIso: '', taskCount, commitCount },
  todoCount: 0,
})

test('all lines of the trend share one scale, from nothing up to the greatest count', () => {
  const trend = createTrend([point(0), point(4, 2)])
  expect(trend.lineOf('task')).toBe('M34.00 172.00 L602.00 20.00')
  expect(trend.lineOf('commit')).toBe('M34.00 172.00 L602.00 96.00')
  const flat = createTrend([point(1)])
  expect(flat.lineOf('task')).toBe('M318.00 20.00')
  expect(flat.grid.map(({ label }) => label)).toEqual([0, 1, 1])
})

test('the arcs of the ring follow each other, and nothing has no arc', () => {
  const ring = 2 * Math.PI * 46
  const [first, second] = createDonutArcs([1, 3])
  expect([first!.length, second!.offset, second!.length]).toEqual([ring / 4, ring / 4, (ring * 3) / 4])
  expect(createDonutArcs([0, 2]).map(({ length }) => length)).toEqual([0, ring])
  expect(createDonutArcs([0, 0]).map(({ length }) => length)).toEqual([0, 0])
})
