import { existsSync, mkdirSync, readlinkSync, rmSync, writeFileSync } from 'node:fs'
import { hostname } from 'node:os'
import { join } from 'node:path'

/** Without these the browser offers to save the password after each sign-in, which no flag prevents. */
const preferences = {
  credentials_enable_service: false,
  profile: { password_manager_enabled: false },
  translate: { enabled: false },
  autofill: { profile_enabled: false, credit_card_enabled: false },
}

/** Makes the browser's profile folder ready for the next start. */
export function prepareProfile(folder: string): void {
  const file = join(folder, 'Default', 'Preferences')
  if (!existsSync(file)) {
    mkdirSync(join(folder, 'Default'), { recursive: true })
    writeFileSync(file, JSON.stringify(preferences))
  }
  removeForeignLock(join(folder, 'SingletonLock'))
}

/** The lock is a link "<host>-<process>". After a crash and a change of the host's name the browser would stop at
 * a question that nobody sees. */
function removeForeignLock(link: string): void {
  try {
    const owner = readlinkSync(link)
    if (owner.slice(0, owner.lastIndexOf('-')) !== hostname()) rmSync(link)
  } catch {}
}
