import { mkdirSync, readFileSync, readlinkSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { hostname } from 'node:os'
import { join } from 'node:path'

const preferences = {
  // Else the browser offers to save the password after each sign-in, which no flag prevents.
  credentials_enable_service: false,
  profile: { password_manager_enabled: false },
  translate: { enabled: false },
  autofill: { profile_enabled: false, credit_card_enabled: false },
  // Never: documents would reach out to hosts that they name as soon to be needed.
  net: { network_prediction_options: 2 },
}

/** Makes the browser's profile folder ready for the next start. Answers whether the browser remembers a window's size and
 * place. */
export function prepareProfile(folder: string): boolean {
  removeForeignLock(join(folder, 'SingletonLock'))
  const { browser } = keepPreferences(join(folder, 'Default'))
  return (browser as Preferences | undefined)?.app_window_placement !== undefined
}

/** The file is the browser's, which keeps much else in it. */
function keepPreferences(folder: string): Preferences {
  const file = join(folder, 'Preferences')
  let stored: Preferences = {}
  try {
    stored = JSON.parse(readFileSync(file, 'utf8')) ?? {}
  } catch {
    // There is none yet, or the browser cannot read it either.
  }
  const wanted = JSON.stringify(merged(stored, preferences))
  if (wanted === JSON.stringify(stored)) return stored
  mkdirSync(folder, { recursive: true })
  writeFileSync(`${file}.new`, wanted)
  renameSync(`${file}.new`, file)
  return stored
}

interface Preferences {
  [name: string]: unknown
}

function merged(stored: Preferences, ours: Preferences): Preferences {
  const result = { ...stored }
  for (const [name, value] of Object.entries(ours))
    result[name] =
      typeof value === 'object' ? merged((stored[name] ?? {}) as Preferences, value as Preferences) : value
  return result
}

/** The lock is a link "<host>-<process>". After a crash and a change of the host's name the browser would stop at
 * a question that nobody sees. */
function removeForeignLock(link: string): void {
  try {
    const owner = readlinkSync(link)
    if (owner.slice(0, owner.lastIndexOf('-')) !== hostname()) rmSync(link)
  } catch {}
}
