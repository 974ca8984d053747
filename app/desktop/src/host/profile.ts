import { mkdirSync, readFileSync, readlinkSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { connect } from 'node:net'
import { hostname } from 'node:os'
import { join } from 'node:path'
import { agrees } from './dialogs.ts'
import { pageOrigin } from './page-files.ts'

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
export async function prepareProfile(folder: string): Promise<boolean> {
  await askAboutForeignLock(folder)
  return keepPreferences(join(folder, 'Default'))
}

/** The file is the browser's, which keeps much else in it. */
function keepPreferences(folder: string): boolean {
  const file = join(folder, 'Preferences')
  let stored: Preferences = {}
  try {
    stored = JSON.parse(readFileSync(file, 'utf8')) ?? {}
  } catch {
    // There is none yet, or the browser cannot read it either.
  }
  const window = windowPlacement(stored)
  const wanted = JSON.stringify(merged(merged(stored, preferences), window ?? {}))
  if (wanted === JSON.stringify(stored)) return window !== undefined
  mkdirSync(folder, { recursive: true })
  writeFileSync(`${file}.new`, wanted)
  renameSync(`${file}.new`, file)
  return window !== undefined
}

/** The browser stores the place of a window under the host's name cut at its dots, and looks for it under the whole. */
function windowPlacement({ browser }: Preferences): Preferences | undefined {
  const name = `${new URL(pageOrigin).host}_/`
  let place = (browser as Preferences | undefined)?.app_window_placement
  for (const part of name.split('.')) place = (place as Preferences | undefined)?.[part]
  return place ? { browser: { app_window_placement: { [name]: place } } } : undefined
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

/** The lock is a link "<host>-<process>". Another host may work on the same home folder just now. Or it is this one, which
 * got another name after a crash: the browser would stop at a question that nobody sees. */
async function askAboutForeignLock(folder: string): Promise<void> {
  const link = join(folder, 'SingletonLock')
  let owner = ''
  try {
    owner = readlinkSync(link)
  } catch {
    return
  }
  const host = owner.slice(0, owner.lastIndexOf('-'))
  if (host === hostname() || (await answers(join(folder, 'SingletonSocket')))) return
  const isOpen = `Quillmere is open on the machine "${host}"`
  if (!(await agrees(`${isOpen}, or was not closed there. Its files bear only one at a time. Open it here?`)))
    throw new Error(`${isOpen}. Close it there first. If it has ended there, delete ${link}.`)
  rmSync(link)
}

/** Whether the browser that holds the folder runs here. A Mac takes another name with each network. */
const answers = (socket: string) =>
  new Promise<boolean>((done) => {
    const connection = connect(socket, () => connection.destroy())
    connection.on('error', () => {}).on('close', (hasFailed) => done(!hasFailed))
  })
