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
  /** Why the last check failed. */
  error: string
}

/** Whether the host of the open chat can be reached. It is asked whenever the chat or its host changes; whoever wants
 * to send a message may do so all the same. */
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
    const asked = { conversationId: id, target: host, error: isSame ? before.error : '' }
    setCheck({ ...asked, status: 'checking' })
    const error = await testRemoteSsh(host)
    if (!isNewest()) return
    setCheck({ ...asked, status: error === undefined ? 'connected' : 'disconnected', error: error ?? '' })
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
    /** The last check, if it found no connection. */
    failure: () => (check()?.status === 'disconnected' ? check() : undefined),
    check,
    isDialogOpen,
    retry,
    /** Whoever leaves the dialog does not wait for the answer. */
    closeDialog(): void {
      const current = untrack(check)
      if (current?.status === 'checking') {
        checks.cancel()
        setCheck({ ...current, status: 'disconnected', error: current.error || t('sshConnectionFailed') })
      }
      setDialogOpen(false)
    },
    /** Somebody else has just reached a host. */
    markConnected(host: string): void {
      if (host !== untrack(target)) return
      checks.cancel()
      setCheck({ conversationId: untrack(conversationId), target: host, status: 'connected', error: '' })
      setDialogOpen(false)
    },
  }
}

export type SshConnection = ReturnType<typeof createSshConnection>

/** Why a host cannot be reached; nothing when it can. */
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
