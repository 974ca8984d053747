import { delimiter } from 'node:path'
import { logMainEvent } from '../shell/log.ts'
import { changeSearchPath } from './child-env.ts'
import { run } from './process.ts'

const limitMs = 5000
let asked: Promise<void> | undefined

/** An application that was started by its icon has the bare search path of the desktop. The programs of its user, such
 * as those of nvm or cargo, are found by the path that their shell sets in a terminal. Asked once. */
export const takeLoginPath = (): Promise<void> => {
  asked ??= askLoginShell()
  return asked
}

export async function askLoginShell(): Promise<void> {
  const { SHELL, TERM } = process.env
  if (!SHELL || TERM || process.platform === 'win32') return
  try {
    const { stdout } = await run(SHELL, ['-ilc', 'env'], { env: process.env, timeoutMs: limitMs })
    // What a profile prints comes first.
    const line = stdout.split('\n').findLast((line) => line.startsWith('PATH='))
    const found = line?.slice('PATH='.length).split(delimiter) ?? []
    changeSearchPath(process.env, (own) => [...new Set([...found, ...own.split(delimiter)])].join(delimiter))
  } catch (error) {
    logMainEvent('warn', 'app', 'login_path_unknown', { error })
  }
}
