import { expect, test } from 'vitest'
import { findHeading } from './heading.ts'

test('a link finds the heading whose words it has', () => {
  const headings = ['1. Set up, then go', '设计 & Plan', 'Costs', 'Costs', '`run_all()`'].map(
    (textContent) => ({ textContent }),
  )
  for (const [hash, found] of [
    ['#1-set-up-then-go', 0],
    ['#%E8%AE%BE%E8%AE%A1--plan', 1],
    ['#设计-plan', 1],
    ['#costs', 2],
    ['#costs-1', 3],
    ['#run_all', 4],
    ['#', -1],
    ['#none', -1],
    ['#100%', -1],
  ] as const)
    expect([hash, headings.indexOf(findHeading(headings, hash)!)]).toEqual([hash, found])
})
