import { readdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { AuthSession } from '@quillmere/domain/cloud-records'
import { createKeyedChain } from '@quillmere/domain/concurrency'
import type { Handlers } from '../../bridge/contract.ts'
import { codexPhaseRootPath, quillmereAgentUsersPath, quillmereAppDataPath } from './home.ts'
import { logMainEvent } from './log.ts'
import { rememberRedactionSecret } from './redaction.ts'
import { open, seal, systemKeyComes } from './secret-store.ts'
import { keepPrivateFile, retryTransient, writeFileSafely } from './write-file.ts'

/** The signed-in session, sealed in one file, and the copies of its token that agents use. Every operation
 * resolves after its files are written. */

const sessionPath = () => join(quillmereAppDataPath(), 'auth-session')

const chain = createKeyedChain()
const inOrder = <T>(work: () => Promise<T>) => chain('session', work)

/** Tokens of sessions that have ended on this machine. An agent that is just starting may still use one of them. */
const ended = new Set<string>()

/** Tokens that the stored session has replaced. An agent knows only the token that it was started with. */
const replaced = new Set<string>()

/** Returns the token of the stored session if `token` is one that this session has replaced, else `token` itself. */
export const currentToken = (token: string): string =>
  (replaced.has(token) && tokenOf(known ?? null)) || token

/** Cached content of the session file, once it is read. Signing out then does not need the key store again. */
let known: AuthSession | null | undefined

export const readSession = () => inOrder(stored)

/** Reads a session that `readSession` could not return because the key store was waiting for the user. A
 * sign-in meanwhile does not wait for this. */
export const readSessionLate = async () => ((await systemKeyComes()) ? readSession() : null)

/** Stores the session if the stored one has the token `replaces`. With null, replaces any session. */
export const saveSession = (session: AuthSession, replaces: string | null): Promise<boolean> =>
  inOrder(async () => {
    const token = tokenOf(session)
    if (!token) throw new Error('The session has no token.')
    rememberRedactionSecret(token)
    const before = tokenOf(await stored())
    if (replaces !== null && before !== replaces) return false
    const holders = replaces === null ? [] : await usersWithToken(replaces)
    // Delete the old session first: if writing fails, the next start must not sign in the previous user.
    if (before !== token) await remove()
    await writeFileSafely(sessionPath(), await seal(JSON.stringify(session)), { mode: 0o600 })
    known = session
    if (replaces === null) replaced.clear()
    else replaced.add(replaces)
    await Promise.all(holders.map((user) => keepPrivateFile(codexRuntimeTokenPath(user), `${token}\n`)))
    return true
  })

/** Deletes the session with this token. A session with another token stays. */
export const clearSession = (token: string): Promise<boolean> =>
  inOrder(async () => {
    if (!token) return false
    ended.add(token)
    const current = tokenOf(await stored())
    if (current && current !== token) return false
    replaced.clear()
    // Do this even if the session was never stored: its agents have the token all the same.
    await remove()
    return current === token
  })

/** Returns the path of the token file of a user's agents. Their tool servers read it at every call, so that
 * they get a renewed token. The token is not encrypted there. */
export const codexRuntimeTokenPath = (user: string) =>
  join(codexPhaseRootPath(user), 'quillmere-runtime-token')

export const writeCodexRuntimeToken = (user: string, token: string): Promise<void> =>
  inOrder(async () => {
    if (ended.has(token)) throw new Error('Missing Quillmere session token. Please sign in again.')
    await keepPrivateFile(codexRuntimeTokenPath(user), `${currentToken(token)}\n`)
  })

export const sessionHandlers: Handlers<'session'> = {
  read: () => readSession(),
  readLate: () => readSessionLate(),
  save: (_, session, replaces) => saveSession(session, replaces),
  clear: (_, token) => clearSession(token),
}

const tokenOf = (session: AuthSession | null): string | undefined => session?.session?.token || undefined

/** Returns the stored session. Returns null if there is none, or if the key store is locked; the file is then kept. */
async function stored(): Promise<AuthSession | null> {
  if (known !== undefined) return known
  let sealed: string
  try {
    sealed = await retryTransient(() => readFile(sessionPath(), 'utf8'))
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException
    // A sign-out in an older version may have left the agents' copies behind.
    if (code === 'ENOENT') await remove()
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

const agentUsers = () => readdir(quillmereAgentUsersPath()).catch(() => [])

/** Returns the users whose tool servers read this token. */
async function usersWithToken(token: string): Promise<string[]> {
  const users = await agentUsers()
  const copies = await Promise.all(
    users.map((user) => readFile(codexRuntimeTokenPath(user), 'utf8').catch(() => '')),
  )
  return users.filter((_, index) => copies[index]!.trim() === token)
}

async function remove(): Promise<void> {
  const users = await agentUsers()
  const files = [sessionPath(), ...users.map((user) => codexRuntimeTokenPath(user))]
  await Promise.all(files.map((file) => retryTransient(() => rm(file, { force: true }))))
  known = null
}
