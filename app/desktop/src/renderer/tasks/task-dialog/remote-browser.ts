import { createStaleGuard } from '@quillmere/domain/concurrency'
import type { DirectoryEntry } from '@quillmere/domain/workspace-records'
import { type Accessor, batch, createSignal } from 'solid-js'
import { getBridge } from '../../lib/bridge.ts'
import { messageOf } from '../../lib/log.ts'
import { t } from '../../text/t.ts'
import type { DirectoryChoice } from './directory-choice.ts'

/** Tries the connection to an SSH host and shows its directories. An answer counts while nothing else was asked or
 * typed. */
export function createRemoteBrowser(
  target: Accessor<string>,
  directory: DirectoryChoice,
  /** Looks into the directory where that is wanted. */
  check: () => Promise<void>,
) {
  const [busy, setBusy] = createSignal(false)
  const [message, setMessage] = createSignal({ ok: true, text: '' })
  const [hostMessage, setHostMessage] = createSignal({ ok: true, text: '' })
  const [listing, setListing] = createSignal<{ path: string; entries: readonly DirectoryEntry[] }>()
  const staleGuard = createStaleGuard()
  const say = (text: string, ok = false) => setMessage({ ok, text })
  const sayOfHost = (text: string, ok = false) => setHostMessage({ ok, text })

  /** `ask` answers what to do with the answer. */
  async function question(ask: (target: string) => Promise<() => void>): Promise<void> {
    const host = target().trim()
    if (!host) return void sayOfHost(t('sshTargetRequired'))
    const isNewest = staleGuard.begin()
    setBusy(true)
    say('', true)
    sayOfHost('', true)
    const apply = await ask(host).catch((error) => () => void say(messageOf(error)))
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
        sayOfHost(answer?.ok ? t('sshReady') : answer?.error || t('sshConnectionFailed'), answer?.ok)
        if (answer?.ok) void check()
      }
    })

  const list = () =>
    question(async (target) => {
      const asked = directory.path()
      const answer = await getBridge()?.workspace.listRemoteDirectories({ target, path: asked.trim() || '~' })
      return () => {
        if (!answer?.ok) {
          setListing()
          say(answer?.error || t('remoteDirectoryListFailed'))
          return
        }
        setListing({ path: answer.path, entries: answer.entries })
        say(answer.entries.length ? '' : t('noRemoteDirectories'), true)
        if (directory.path() === asked && asked !== answer.path) directory.set(answer.path)
        void check()
      }
    })

  return {
    busy,
    /** Of the directories. */
    message,
    /** How the last test went. */
    hostMessage,
    listing,
    test,
    list,
    /** Another host: what is known of this one is worth nothing. */
    forget(): void {
      staleGuard.cancel()
      batch(() => {
        setBusy(false)
        say('', true)
        sayOfHost('', true)
        setListing()
      })
    },
  }
}

export type RemoteBrowser = ReturnType<typeof createRemoteBrowser>
