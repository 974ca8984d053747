import { createHash, randomBytes, randomInt, scryptSync, timingSafeEqual } from 'node:crypto'
import {
  type AuthSession,
  type AuthUser,
  type EmailCodePurpose,
  emailCodePurposes,
} from '@quillmere/domain/cloud-records'
import { z } from 'zod'
import { type Call, HttpError, type PublicRoutes, type Routes } from './call.ts'
import { iso, newId, type Store, type Tables } from './store.ts'

type User = Tables['users']

const MINUTE = 60_000
const CODE_LIFE_MS = 10 * MINUTE
const CODE_TRIES = 5
const SESSION_LIFE_MS = 30 * 24 * 60 * MINUTE
const START_BALANCE_USD_MICROS = 20_000_000

const purpose = z.enum(emailCodePurposes)
/** Rejects control characters: the address is printed to a terminal, which would execute escape sequences in it. */
const email = z
  .string()
  .trim()
  .regex(/^\P{Cc}+$/u, 'This is not an e-mail address')
const credentials = { email, password: z.string().min(1) }
const codeRequest = z.object({ email, purpose })
const registration = z.object({ ...credentials, displayName: z.string(), verificationCode: z.string() })
const login = z.object(credentials)
const reset = z.object({ ...credentials, verificationCode: z.string() })
const profile = z.object({ displayName: z.string().optional() })

export const plainEmail = (email: string) => email.trim().toLowerCase()
const hashToken = (token: string) => createHash('sha256').update(token).digest('hex')
const hashPassword = (password: string, salt: string) => scryptSync(password, salt, 32)
const asUser = ({ id, email, displayName }: User): AuthUser => ({ id, email, displayName })

export const findUser = (store: Store, email: string) =>
  store.of('users').find((user) => user.email === plainEmail(email))

export function createAccounts(store: Store, now: () => number, sendMail: (text: string) => void) {
  /** Verification codes that were sent by e-mail. Kept only in memory, so a restart makes them invalid. */
  const codes = new Map<string, { code: string; sentAt: number; tries: number }>()
  const codeKey = (email: string, purpose: EmailCodePurpose) => `${purpose} ${plainEmail(email)}`

  function sendCode(email: string, purpose: EmailCodePurpose): { cooldownSeconds: number } {
    const key = codeKey(email, purpose)
    const wait = (codes.get(key)?.sentAt ?? -MINUTE) + MINUTE - now()
    if (wait > 0)
      throw new HttpError(429, `Wait ${Math.ceil(wait / 1000)} seconds before you ask for another code.`)
    const code = String(randomInt(1_000_000)).padStart(6, '0')
    codes.set(key, { code, sentAt: now(), tries: 0 })
    const use = purpose === 'register' ? 'sign up' : 'set a new password'
    sendMail(`E-mail to ${plainEmail(email)}: your code to ${use} is ${code}. It expires in 10 minutes.`)
    return { cooldownSeconds: 60 }
  }

  function useCode(email: string, purpose: EmailCodePurpose, typed: string): void {
    const key = codeKey(email, purpose)
    const sent = codes.get(key)
    const valid = sent && sent.tries < CODE_TRIES && now() < sent.sentAt + CODE_LIFE_MS
    if (valid && sent.code === typed.trim()) {
      // Keep the entry of the used code, but allow no more tries. The entry's time makes the user wait a minute before
      // requesting another code.
      sent.tries = CODE_TRIES
      return
    }
    if (sent) sent.tries++
    throw new HttpError(400, 'The verification code is wrong or has expired.')
  }

  const withPassword = (password: string) => {
    const salt = randomBytes(16).toString('hex')
    return { salt, passwordHash: hashPassword(password, salt).toString('hex') }
  }

  function signUp(input: { email: string; password: string; displayName: string }): User {
    if (findUser(store, input.email)) throw new HttpError(409, 'This e-mail address already has an account.')
    return store.put('users', {
      id: newId(),
      email: plainEmail(input.email),
      displayName: input.displayName.trim(),
      ...withPassword(input.password),
      balanceUsdMicros: START_BALANCE_USD_MICROS,
      spentUsdMicros: 0,
    })
  }

  function startSession(user: User): AuthSession {
    for (const old of store.of('sessions')) if (old.expiresAt <= now()) store.remove('sessions', old)
    const token = randomBytes(32).toString('base64url')
    const expiresAt = now() + SESSION_LIFE_MS
    store.put('sessions', { id: hashToken(token), userId: user.id, expiresAt })
    return { session: { token, expiresAt: iso(expiresAt) }, user: asUser(user) }
  }

  function endSessions(user: User): void {
    for (const session of store.of('sessions'))
      if (session.userId === user.id) store.remove('sessions', session)
  }

  const open: PublicRoutes = {
    'POST /auth/email-code/send': (call) => {
      const { email, purpose } = call.read(codeRequest)
      return sendCode(email, purpose)
    },
    'POST /auth/register': (call) => {
      const input = call.read(registration)
      useCode(input.email, 'register', input.verificationCode)
      return startSession(signUp(input))
    },
    'POST /auth/login': (call) => {
      const { email, password } = call.read(login)
      const user = findUser(store, email)
      // For an unknown address, hash the password, too. Otherwise the faster response would show that the address has
      // no account.
      const hash = hashPassword(password, user?.salt ?? '')
      if (!user || !timingSafeEqual(hash, Buffer.from(user.passwordHash, 'hex')))
        throw new HttpError(401, 'The e-mail address or the password is wrong.')
      return startSession(user)
    },
    'POST /auth/reset-password': (call) => {
      const { email, password, verificationCode } = call.read(reset)
      useCode(email, 'reset_password', verificationCode)
      const user = findUser(store, email)
      if (!user) throw new HttpError(400, 'This e-mail address has no account.')
      endSessions(user)
      return startSession(store.put('users', { ...user, ...withPassword(password) }))
    },
  }

  const signedIn: Routes = {
    'POST /auth/logout': ({ sessionId }) => {
      store.remove('sessions', store.get('sessions', sessionId)!)
    },
    'GET /me': ({ user }) => ({ user: asUser(user) }),
    'PATCH /me': (call) => {
      const displayName = call.read(profile).displayName?.trim() ?? call.user.displayName
      return { user: asUser(store.put('users', { ...call.user, displayName })) }
    },
    'GET /users/lookup': ({ query }) => ({
      registered: findUser(store, query.get('email') ?? '') !== undefined,
    }),
  }

  return {
    open,
    signedIn,
    /** Returns the user and the session of a token, or `undefined` if the session has expired. */
    whoIs(authorization: string | undefined): Pick<Call, 'user' | 'sessionId'> | undefined {
      const token = /^Bearer (.+)$/i.exec(authorization ?? '')?.[1]
      const session = token && store.get('sessions', hashToken(token))
      if (!session || session.expiresAt <= now()) return undefined
      const user = store.get('users', session.userId)
      return user && { user, sessionId: session.id }
    },
    account: (input: { email: string; password: string; displayName: string }): AuthSession =>
      store.change(() => startSession(findUser(store, input.email) ?? signUp(input))),
    emailCode: (email: string, purpose: EmailCodePurpose) => codes.get(codeKey(email, purpose))?.code,
    endSessions(email: string): void {
      const user = findUser(store, email)
      if (user) store.change(() => endSessions(user))
    },
  }
}
