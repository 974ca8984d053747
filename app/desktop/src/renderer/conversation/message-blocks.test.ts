import { expect, test } from 'vitest'
import { divideIntoBlocks, type MessageBlock } from './message-blocks.ts'

const messages = (from: number, to: number) =>
  Array.from({ length: to - from + 1 }, (_, index) => ({ id: String(from + index) }))
type Blocks = MessageBlock<{ id: string }>[]
const idsIn = (blocks: Blocks) => blocks.flatMap((block) => block.messages.map(({ id }) => Number(id)))

test('a message stays in its block while others come, go and change places', () => {
  const middle = messages(100, 220)
  const first = divideIntoBlocks(middle, [])
  expect(first.map((block) => block.messages.length)).toEqual([50, 50, 21])

  const around = [...messages(70, 99), ...middle, ...messages(221, 222)]
  const second = divideIntoBlocks(around, first)
  expect(second.map((block) => block.messages.length)).toEqual([30, 50, 50, 23])
  expect(second.slice(1, 3).every((block, index) => block === first[index])).toBe(true)
  expect(second[3]!.id).toBe(first[2]!.id)

  // Insert a message into a full block, remove another one, and move the last one to the front.
  const [last, ...others] = around.toReversed()
  const moved = [last!, ...others.toReversed().filter(({ id }) => id !== '130')]
  moved.splice(45, 0, { id: '5000' })
  const third = divideIntoBlocks(moved, second)
  expect(idsIn(third)).toEqual(moved.map(({ id }) => Number(id)))
  expect(new Set(third.map(({ id }) => id)).size).toBe(third.length)
})
