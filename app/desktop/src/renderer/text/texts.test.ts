import { expect, test } from 'vitest'
import { enUS } from './en-US.ts'
import { zhCN } from './zh-CN.ts'

const places = (text: string) => (text.match(/\{\w+\}/g) ?? []).sort()

test('both languages hold the same texts in the same order, with the same places to fill in', () => {
  const keys = Object.keys(enUS) as (keyof typeof enUS)[]
  expect(Object.keys(zhCN)).toEqual(keys)
  expect(keys.filter((key) => !enUS[key].trim() || !zhCN[key].trim())).toEqual([])
  expect(keys.filter((key) => String(places(enUS[key])) !== String(places(zhCN[key])))).toEqual([])
})
