import { createRoot, createSignal } from 'solid-js'
import { expect, onTestFinished, test, vi } from 'vitest'
import { onEnd } from './on-end.ts'

test('only the end of this one counts, whatever others do', () => {
  const [working, setWorking] = createSignal<string[]>([])
  const then = vi.fn()
  onTestFinished(
    createRoot((close) => {
      onEnd(() => working().includes('this'), then)
      return close
    }),
  )
  setWorking(['other'])
  setWorking(['other', 'this'])
  setWorking(['this'])
  expect(then).not.toHaveBeenCalled()
  setWorking([])
  setWorking(['other'])
  expect(then).toHaveBeenCalledOnce()
})
