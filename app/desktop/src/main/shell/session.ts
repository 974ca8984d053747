import { open as openFile, readFile, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { AuthSession } from '@quillmere/domain/cloud-records'
import { createKeyedChain } from '@quillmere/domain/order'
import type { Handlers } from '../../bridge/contract.ts'
import { quillmereAppDataPath } from './home.ts'
import { logMainEvent } from './log.ts'
import { rememberRedactionSecret } from './redaction.ts'
import { open, seal, systemKeyComes } from './secret-store.ts'
import { retryPassing, writeFileSafely } from './write-file.ts'

/** The signed-in session, sealed in one file. Every operation answers when the file is as it says, so that a crash
 * or a power cut right afterwards neither loses a session nor brings one back. */

const sessionPath = () => join(quillmereAppDataPath(), 'auth-session')

const chain = createKeyedChain()
const inOrder = <T>(work: () => Promise<T>) => chain('session', work)

/** What the file holds, once that is known. Whoever signs out need not open the key store again. */
let known: AuthSession | null | undefined

export const readSession = () => inOrder(stored)

/** For a session that `readSession` has left out because the key store was still asking its user. Whoever signs in
 * meanwhile does not wait for that. */
export const readSessionLate = async () => ((await systemKeyComes()) ? readSession() : null)

/** Stores the session if the one with the token `replaces` is still stored; null stores in any case. */
export const saveSession = (session: AuthSession, replaces: string | null): Promise<boolean> =>
  inOrder(async () => {
    const token = tokenOf(session)
    if (!token) throw new Error('The session has no token.')
    rememberRedactionSecret(token)
    const before = tokenOf(await stored())
    if (replaces !== null && before !== replaces) return false
    try {
      await writeFileSafely(sessionPath(), await seal(JSON.stringify(session)), { mode: 0o600 })
    } catch (error) {
      // The next start must not bring back somebody who was signed in before.
      if (before !== token) await remove()
      throw error
    }
    known = session
    return true
  })

/** Removes the session with this token; another one stays. */
export const clearSession = (token: string): Promise<boolean> =>
  inOrder(async () => {
    if (!token || tokenOf(await stored()) !== token) return false
    await remove()
    return true
  })

export const sessionHandlers: Handlers<'session'> = {
  read: () => readSession(),
  readLate: () => readSessionLate(),
  save: (_, session, replaces) => saveSession(session, replaces),
  clear: (_, token) => clearSession(token),
}

const tokenOf = (session: AuthSession | null): string | undefined => session?.session?.token || undefined

/** Nothing also where the key store is locked: the file then waits. */
async function stored(): Promise<AuthSession | null> {
  if (known !== undefined) return known
  let sealed: string
  try {
    sealed = await retryPassing(() => readFile(sessionPath(), 'utf8'))
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException
    if (code === 'ENOENT') known = null
    else logMainEvent('warn', 'auth', 'stored_session_unreadable', { code })
    return null
  }
  const opened = await open(sealed)
  if ('closed' in opened) {
    logMainEvent('warn', 'auth', 'stored_session_closed', { reason: opened.closed })
    return null
  }
  const session = parseRecord(opened.text)
  rememberRedactionSecret(tokenOf(session))
  if (session) known = session
  else await remove()
  return session
}

function parseRecord(text: string): AuthSession | null {
  try {
    const value = JSON.parse(text)
    return typeof value === 'object' ? value : null
  } catch {
    return null
  }
}

async function remove(): Promise<void> {
  await rm(sessionPath(), { force: true })
  known = null
  // Without this a power cut may bring the file back. Windows cannot open folders.
  const folder = await openFile(dirname(sessionPath())).catch(() => undefined)
  await folder?.sync().catch(() => {})
  await folder?.close()
}
