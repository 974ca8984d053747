import { createStaleGuard } from '@quillmere/domain/concurrency'
import type { DirectoryEntry } from '@quillmere/domain/workspace-records'
import { type Accessor, batch, createSignal } from 'solid-js'
import { getBridge } from '../../lib/bridge.ts'
import { messageOf } from '../../lib/log.ts'
import { t } from '../../text/t.ts'
import type { DirectoryChoice } from './directory-choice.ts'

/** Tests the connection to an SSH host and lists the directories there. A response is ignored if the user has sent
 * another request or changed the host meanwhile. */
export function createRemoteBrowser(
  target: Accessor<string>,
  directory: DirectoryChoice,
  /** Checks the selected directory. Called after a successful test, and after listing directories. */
  check: () => Promise<void>,
) {
  const [busy, setBusy] = createSignal(false)
  const [message, setMessage] = createSignal({ ok: true, text: '' })
  const [hostMessage, setHostMessage] = createSignal({ ok: true, text: '' })
  const [listing, setListing] = createSignal<{ path: string; entries: readonly DirectoryEntry[] }>()
  const staleGuard = createStaleGuard()
  const showMessage = (text: string, ok = false) => setMessage({ ok, text })
  const showHostMessage = (text: string, ok = false) => setHostMessage({ ok, text })

  /** Sends a request to the SSH host. `ask` resolves to a function that shows the result. */
  async function question(ask: (target: string) => Promise<() => void>): Promise<void> {
    const host = target().trim()
    if (!host) return void showHostMessage(t('sshTargetRequired'))
    const isNewest = staleGuard.begin()
    setBusy(true)
    showMessage('', true)
    showHostMessage('', true)
    const apply = await ask(host).catch((error) => () => void showMessage(messageOf(error)))
    if (!isNewest()) return
    batch(() => {
      setBusy(false)
      apply()
    })
  }

  const test = () =>
    question(async (target) => {
      const answer = await getBridge()?.workspace.testRemoteSsh({ target })
      return () => {
        showHostMessage(answer?.ok ? t('sshReady') : answer?.error || t('sshConnectionFailed'), answer?.ok)
        if (answer?.ok) void check()
      }
    })

  const list = () =>
    question(async (target) => {
      const requestedPath = directory.path()
      const answer = await getBridge()?.workspace.listRemoteDirectories({
        target,
        path: requestedPath.trim() || '~',
      })
      return () => {
        if (!answer?.ok) {
          setListing()
          showMessage(answer?.error || t('remoteDirectoryListFailed'))
          return
        }
        setListing({ path: answer.path, entries: answer.entries })
        showMessage(answer.entries.length ? '' : t('noRemoteDirectories'), true)
        if (directory.path() === requestedPath && requestedPath !== answer.path) directory.set(answer.path)
        void check()
      }
    })

  return {
    busy,
    /** Message about the list of directories. `ok` is false if it is an error. */
    message,
    /** Message about the connection to the host. `ok` is false if it is an error. */
    hostMessage,
    listing,
    test,
    list,
    /** Discards the messages and the list of directories. Call this when the user changes the host. */
    forget(): void {
      staleGuard.cancel()
      batch(() => {
        setBusy(false)
        showMessage('', true)
        showHostMessage('', true)
        setListing()
      })
    },
  }
}

export type RemoteBrowser = ReturnType<typeof createRemoteBrowser>
