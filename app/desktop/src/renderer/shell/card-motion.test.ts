import { createRoot } from 'solid-js'
import { expect, test, vi } from 'vitest'
import { createCardMotionController } from './card-motion.ts'

test('only the newest card is marked, for its whole time', () => {
  vi.useFakeTimers()
  createRoot((dispose) => {
    const motion = createCardMotionController()
    motion.mark('project', '', 'edit')
    expect(motion.project()).toBeUndefined()
    motion.mark('project', 'a', 'edit')
    vi.advanceTimersByTime(500)
    motion.mark('task', 'b', 'create')
    expect(motion.project()).toBeUndefined()
    vi.advanceTimersByTime(839)
    expect(motion.task()).toMatchObject({ id: 'b', action: 'create' })
    vi.advanceTimersByTime(1)
    expect(motion.task()).toBeUndefined()
    dispose()
  })
  vi.useRealTimers()
})
