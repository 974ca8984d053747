import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { SessionRuntime } from '../session-records.ts'
import {
  createAgentRuntimeSession,
  endSessionsOf,
  findSession,
  markSessionActive,
  markSessionIdle,
  setCurrentSession,
} from './sessions.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const user = { userId: 'ann' }
function rest(taskId: string, projectId = 'web') {
  const session = createAgentRuntimeSession({
    ...user,
    taskId,
    cwd: '/tree',
    runtime: { provider: 'local-claude-code' } as SessionRuntime,
    permissionMode: 'auto',
    projectId,
  })
  setCurrentSession(session, { ...user, taskId })
  markSessionIdle(session)
  return session
}
const left = (...taskIds: string[]) => taskIds.filter((taskId) => findSession({ ...user, taskId }))

test('only the last sessions rest, and not for ever', async () => {
  const names = ['a', 'b', 'c', 'd', 'e', 'f']
  const sessions = names.map((name) => rest(name))
  expect(left(...names)).toEqual(['c', 'd', 'e', 'f'])
  await vi.advanceTimersByTimeAsync(14 * 60_000)
  markSessionActive(sessions[2]!)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(left(...names)).toEqual(['c'])
  await endSessionsOf()
  expect(left(...names)).toEqual([])
})

test('an agent that is to wake itself stays until it has done so', async () => {
  const session = rest('waker')
  const hasAlarm = vi.spyOn(session, 'hasAlarm', 'get').mockReturnValue(true)
  markSessionIdle(session)
  for (const name of ['a', 'b', 'c', 'd']) rest(name)
  await vi.advanceTimersByTimeAsync(60 * 60_000)
  expect(left('waker', 'a')).toEqual(['waker'])
  hasAlarm.mockReturnValue(false)
  markSessionIdle(session)
  await vi.advanceTimersByTimeAsync(15 * 60_000)
  expect(left('waker')).toEqual([])
})

test('nothing rests of what was destroyed or left', async () => {
  for (const [taskId, projectId] of [['a'], ['quick-message:b'], ['c', 'old'], ['d']])
    rest(taskId!, projectId)
  for (const id of ['a', 'b', 'old']) await endSessionsOf(id)
  expect(left('a', 'quick-message:b', 'c', 'd')).toEqual(['d'])
})
