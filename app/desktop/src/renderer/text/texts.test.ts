import { expect, test } from 'vitest'
import { texts } from './texts.ts'

const places = (text: string) => String((text.match(/\{\w+\}/g) ?? []).sort())

test('both languages say something, with the same places to fill in', () => {
  const faulty = Object.entries(texts).filter(
    ([, [english, chinese]]) => !english.trim() || !chinese.trim() || places(english) !== places(chinese),
  )
  expect(faulty).toEqual([])
})
