import type { RemoteBranchList } from '@quillmere/domain/workspace-records'
import { expect, onTestFinished, test, vi } from 'vitest'
import { installMemoryBridge } from '../../lib/testing/memory-bridge.ts'
import { createRemoteBranches } from './remote-branches.ts'

test('branches that take long are there as soon as they come, and asking again begins nothing anew', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { bridge } = installMemoryBridge()
  let answer!: (list: RemoteBranchList) => void
  const listProjectRemoteBranches = vi.fn(
    () =>
      new Promise<RemoteBranchList>((resolve) => {
        answer = resolve
      }),
  )
  Object.assign(bridge, { workspace: { listProjectRemoteBranches } })
  const branches = createRemoteBranches(() => {})
  void branches.load('https://example.com/mere.git', '')
  await vi.advanceTimersByTimeAsync(9000)
  expect(branches.branchLoadState()).toBe('timeout')
  const again = branches.load('https://example.com/mere.git', '')
  await vi.advanceTimersByTimeAsync(9000)
  expect(branches.branchLoadState()).toBe('timeout')
  answer({ ok: true, branches: ['origin/develop'] })
  await again
  expect([branches.branchLoadState(), branches.remoteBranches()]).toEqual(['ready', ['origin/develop']])
  expect(listProjectRemoteBranches).toHaveBeenCalledOnce()
})
