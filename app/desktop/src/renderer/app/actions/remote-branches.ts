import { readGitFailure } from '@quillmere/domain/git-failure'
import { createTickets } from '@quillmere/domain/order'
import { createSignal } from 'solid-js'
import { getBridge } from '../../lib/bridge.ts'
import { messageOf } from '../../lib/log.ts'

const LOAD_TIMEOUT_MS = 8000
const NO_BRANCHES = ['origin/main']

type BranchLoadState = 'idle' | 'loading' | 'ready' | 'timeout' | 'failed'

/** The remote branches that the task dialog offers. */
export function createRemoteBranches(onFailed: (message: string) => void) {
  const tickets = createTickets()
  const [remoteBranches, setRemoteBranches] = createSignal<string[]>(NO_BRANCHES)
  const [branchLoadState, setBranchLoadState] = createSignal<BranchLoadState>('idle')

  async function load(repositoryUrl: string, existingRepoPath: string): Promise<void> {
    const isNewest = tickets.take()
    setRemoteBranches(NO_BRANCHES)
    setBranchLoadState('loading')
    onFailed('')
    const listed = getBridge()?.workspace.listProjectRemoteBranches
    if (!repositoryUrl || !listed) return void setBranchLoadState('failed')

    const timer = setTimeout(() => {
      if (!isNewest()) return
      tickets.cancel()
      setBranchLoadState('timeout')
    }, LOAD_TIMEOUT_MS)
    const fail = (message = '') => {
      setBranchLoadState('failed')
      onFailed(readGitFailure(message).sentence)
    }
    try {
      const answer = await listed({ repositoryUrl, existingRepoPath: existingRepoPath || undefined })
      if (!isNewest()) return
      if (!answer.ok) return fail(answer.error)
      if (answer.branches.length) setRemoteBranches(answer.branches)
      setBranchLoadState('ready')
    } catch (error) {
      if (isNewest()) fail(messageOf(error))
    } finally {
      clearTimeout(timer)
    }
  }

  return { remoteBranches, branchLoadState, load }
}
