import { expect, test } from 'vitest'
import { clampPercent, shortLabel, shortUserLabel } from './labels.ts'

test('two letters stand for a name or a person', () => {
  for (const [name, label] of [
    ['MyProject', 'MP'],
    ['my-project', 'MP'],
    ['alpha', 'AL'],
    ['项目文档', '项目'],
  ])
    expect(shortLabel(name!)).toBe(label)
  for (const [name, label] of [
    ['john.doe', 'JD'],
    ['ada@example.com', 'AE'],
    [' ', 'QM'],
    ['艾达', '艾达'],
  ])
    expect(shortUserLabel(name!)).toBe(label)
  expect([101.4, 12.5, -1, Number.NaN, undefined].map(clampPercent)).toEqual([100, 13, 0, 0, 0])
})
