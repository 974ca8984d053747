import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { quillmereAppDataPath, quillmereEnvironment, userHomeOverride } from './home.ts'
import { logMainEvent } from './log.ts'
import { retryTransient, writeFileSafely } from './write-file.ts'

/** Encrypts short texts for storage. The key is in the key store of the operating system, or in a file that only the
 * user can read if the key store can't be used. Later both may contain a key, so each text names the key that it was
 * encrypted with: `sealed:<key id>:<nonce, tag and content>`. */

interface Key {
  id: string
  bytes: Buffer
}
/** "none": there is no key. "closed": there may be a key, but it cannot be read now, for example because the
 * system's key store is locked. */
type Found = Key | 'none' | 'closed'

export const isSealed = (text: string): boolean => text.startsWith('sealed:')

export async function seal(text: string): Promise<string> {
  const systemStoreKey = await systemKey()
  const key = typeof systemStoreKey === 'string' ? await fileKey() : systemStoreKey
  const nonce = randomBytes(12)
  const cipher = createCipheriv('aes-256-gcm', key.bytes, nonce)
  const content = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
  return `sealed:${key.id}:${Buffer.concat([nonce, cipher.getAuthTag(), content]).toString('base64url')}`
}

/** Decrypts an encrypted text. "locked": the key store does not respond now, so try again later. "damaged": no key can
 * decrypt this text. Keep the encrypted text in either case. A text that was never encrypted is returned unchanged. */
export async function open(text: string): Promise<{ text: string } | { closed: 'locked' | 'damaged' }> {
  if (!isSealed(text)) return { text }
  const [, id, content = ''] = text.split(':')
  const fileStoreKey = await readFileKey()
  if (typeof fileStoreKey !== 'string' && fileStoreKey.id === id) return decipher(fileStoreKey, content)
  const systemStoreKey = await systemKey()
  if (typeof systemStoreKey !== 'string' && systemStoreKey.id === id) return decipher(systemStoreKey, content)
  return { closed: fileStoreKey === 'closed' || systemStoreKey === 'closed' ? 'locked' : 'damaged' }
}

function decipher(key: Key, content: string): { text: string } | { closed: 'damaged' } {
  const bytes = Buffer.from(content, 'base64url')
  try {
    const decipher = createDecipheriv('aes-256-gcm', key.bytes, bytes.subarray(0, 12), { authTagLength: 16 })
    decipher.setAuthTag(bytes.subarray(12, 28))
    return { text: Buffer.concat([decipher.update(bytes.subarray(28)), decipher.final()]).toString('utf8') }
  } catch {
    return { closed: 'damaged' }
  }
}

// Format of a key in the key store and in the key file: "<id>:<base64>".
const write = (key: Key) => `${key.id}:${key.bytes.toString('base64')}`
function parse(text: string | null): Key | 'none' {
  const [id, content = ''] = text?.trim().split(':') ?? []
  const bytes = Buffer.from(content, 'base64')
  return id && bytes.length === 32 ? { id, bytes } : 'none'
}
const newKey = (): Key => ({ id: randomBytes(6).toString('hex'), bytes: randomBytes(32) })

/** The pending or completed request to the system's key store. There is only one at a time, since the system may ask
 * the user to unlock the store. */
let systemKeyRequest: Promise<Found> | undefined

/** Returns the key from the system's key store. Returns "closed" if the store does not respond within 4 s, for example
 * because it waits until the user has unlocked it. */
function systemKey(): Promise<Found> {
  // In tests and trials, which use another home directory, leave nothing in the user's own key store.
  if (userHomeOverride()) return Promise.resolve('none')
  systemKeyRequest ??= requestSystemKey().catch((error) => {
    systemKeyRequest = undefined
    logMainEvent('debug', 'secrets', 'key_store_unavailable', { error })
    return 'closed'
  })
  const timeout = new Promise<Found>((done) => setTimeout(done, 4000, 'closed').unref())
  return Promise.race([systemKeyRequest, timeout])
}

/** Waits for the key store, however long the user takes to unlock it. Resolves to true if the store has returned a
 * key. */
export const waitForSystemKey = async (): Promise<boolean> => typeof (await systemKeyRequest) === 'object'

async function requestSystemKey(): Promise<Found> {
  const { AsyncEntry } = await import('@napi-rs/keyring')
  // Without this option, the package may store the key in the kernel's memory, where it is lost at a reboot.
  const options = { linux: { store: 'secret-service' as const } }
  const entry = new AsyncEntry('app.quillmere.desktop', quillmereEnvironment(), options)
  const stored = await entry.getPassword()
  if (stored) return parse(stored)
  await entry.setPassword(write(newKey()))
  return parse(await entry.getPassword())
}

const keyFilePath = () => join(quillmereAppDataPath(), 'secret.key')

async function readFileKey(): Promise<Found> {
  try {
    return parse(await retryTransient(() => readFile(keyFilePath(), 'utf8')))
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'ENOENT' ? 'none' : 'closed'
  }
}

let fileKeyRequest: Promise<Key> | undefined

/** Returns the key from the key file. Creates the file at the first use. Concurrent callers share one promise:
 * otherwise they would create two different keys. */
function fileKey(): Promise<Key> {
  fileKeyRequest ??= readOrCreateFileKey().finally(() => {
    fileKeyRequest = undefined
  })
  return fileKeyRequest
}

async function readOrCreateFileKey(): Promise<Key> {
  const stored = await readFileKey()
  if (stored === 'closed') throw new Error(`The key file ${keyFilePath()} cannot be read.`)
  if (stored !== 'none') return stored
  const key = newKey()
  await writeFileSafely(keyFilePath(), write(key), { mode: 0o600 })
  return key
}
