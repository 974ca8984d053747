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
  /** Reason why the last check failed. */
  error: string
}

/** Checks if the SSH host of the open chat can be reached, whenever the chat or its host changes. Messages can be
 * sent regardless of the result. */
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
    /** The last check if it failed, otherwise `undefined`. */
    failure: () => (check()?.status === 'disconnected' ? check() : undefined),
    check,
    isDialogOpen,
    retry,
    /** Closes the dialog and cancels a running check. */
    closeDialog(): void {
      const current = untrack(check)
      if (current?.status === 'checking') {
        checks.cancel()
        setCheck({ ...current, status: 'disconnected', error: current.error || t('sshConnectionFailed') })
      }
      setDialogOpen(false)
    },
    /** Called when the workspace dialog has reached the host. */
    markConnected(host: string): void {
      if (host !== untrack(target)) return
      checks.cancel()
      setCheck({ conversationId: untrack(conversationId), target: host, status: 'connected', error: '' })
      setDialogOpen(false)
    },
  }
}

export type SshConnection = ReturnType<typeof createSshConnection>

/** Returns why the host cannot be reached, or `undefined` if it can. */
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
