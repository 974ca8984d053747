import type { QuickMessageWorkspace } from '@quillmere/domain/cloud-records'
import { createStaleGuard } from '@quillmere/domain/concurrency'
import { createComputed, createMemo, createSignal, on, onCleanup, untrack } from 'solid-js'
import { getBridge } from '../lib/bridge.ts'
import { messageOf } from '../lib/log.ts'
import { t } from '../text/t.ts'

interface Check {
  conversationId: string
  target: string
  status: 'checking' | 'connected' | 'disconnected'
  /** Why the SSH host could not be reached. Empty unless the check has failed. */
  error: string
}

/** Checks whether the SSH host of the open chat can be reached, each time another chat is opened or the host is
 * changed. The result is only information: the user can send messages in any case. */
export function createSshConnection(conversationId: () => string, workspace: () => QuickMessageWorkspace) {
  const checks = createStaleGuard()
  const [check, setCheck] = createSignal<Check>()
  const [isDialogOpen, setDialogOpen] = createSignal(false)
  const target = createMemo(() => {
    const chosen = workspace()
    return conversationId() && chosen.kind === 'ssh' ? chosen.target : undefined
  })

  async function run(host: string): Promise<void> {
    const isNewest = checks.begin()
    const id = untrack(conversationId)
    const before = untrack(check)
    const isSame = before?.conversationId === id && before.target === host
    const attempt = { conversationId: id, target: host, error: isSame ? before.error : '' }
    setCheck({ ...attempt, status: 'checking' })
    const error = await testRemoteSsh(host)
    if (!isNewest()) return
    setCheck({ ...attempt, status: error === undefined ? 'connected' : 'disconnected', error: error ?? '' })
    setDialogOpen(error !== undefined)
  }

  function reset(): void {
    checks.cancel()
    setCheck()
    setDialogOpen(false)
  }
  function retry(): void {
    const host = untrack(target)
    if (host === undefined) reset()
    else void run(host)
  }
  createComputed(on([conversationId, target], retry))
  onCleanup(checks.cancel)

  return {
    /** Returns the last check if the host could not be reached, otherwise `undefined`. */
    failure: () => (check()?.status === 'disconnected' ? check() : undefined),
    check,
    isDialogOpen,
    retry,
    /** Closes the dialog. A running check is cancelled and counts as failed. */
    closeDialog(): void {
      const current = untrack(check)
      if (current?.status === 'checking') {
        checks.cancel()
        setCheck({ ...current, status: 'disconnected', error: current.error || t('sshConnectionFailed') })
      }
      setDialogOpen(false)
    },
    /** Call this when the workspace dialog has reached the host, so that no further check is needed. */
    markConnected(host: string): void {
      if (host !== untrack(target)) return
      checks.cancel()
      setCheck({ conversationId: untrack(conversationId), target: host, status: 'connected', error: '' })
      setDialogOpen(false)
    },
  }
}

export type SshConnection = ReturnType<typeof createSshConnection>

/** Resolves to `undefined` if the SSH host can be reached, otherwise to an error message. */
async function testRemoteSsh(target: string): Promise<string | undefined> {
  if (!target) return t('sshTargetRequired')
  try {
    const answer = await getBridge()?.workspace.testRemoteSsh({ target })
    if (answer?.ok) return
    return answer ? answer.error || t('sshConnectionFailed') : 'SSH connection test is unavailable.'
  } catch (error) {
    return messageOf(error) || t('sshConnectionFailed')
  }
}
