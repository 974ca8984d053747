import { accessSync, constants, existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { delimiter, posix, win32 } from 'node:path'

const canRun = (file: string) => {
  // Nearly all are missing, and an error takes much longer than an answer.
  if (!existsSync(file)) return false
  try {
    accessSync(file, constants.X_OK)
    return true
  } catch {
    return false
  }
}

export const missingBrowserMessage =
  'Quillmere shows its window with an installed browser: Google Chrome, Microsoft Edge or Chromium. None was found. ' +
  'Install one of them, or set QUILLMERE_BROWSER to the path of its program.'

/** The first Chromium-family browser of this machine. A snap package comes last on the search path of its
 * systems, which is right: it cannot write to hidden folders. */
export function findBrowser(
  env: NodeJS.ProcessEnv = process.env,
  platform: NodeJS.Platform = process.platform,
  usable: (file: string) => boolean = canRun,
): string | undefined {
  if (env.QUILLMERE_BROWSER) return env.QUILLMERE_BROWSER
  return candidates(env, platform).find(usable)
}

function candidates(env: NodeJS.ProcessEnv, platform: NodeJS.Platform): string[] {
  if (platform === 'darwin') {
    const folders = ['/Applications', posix.join(env.HOME ?? homedir(), 'Applications')]
    return ['Google Chrome', 'Microsoft Edge', 'Chromium'].flatMap((name) =>
      folders.map((folder) => `${folder}/${name}.app/Contents/MacOS/${name}`),
    )
  }
  if (platform === 'win32') {
    const folders = [env.ProgramFiles, env['ProgramFiles(x86)'], env.LOCALAPPDATA].filter(
      (f) => f !== undefined,
    )
    return [
      'Google\\Chrome\\Application\\chrome.exe',
      'Microsoft\\Edge\\Application\\msedge.exe',
      'Chromium\\Application\\chrome.exe',
    ].flatMap((file) => folders.map((folder) => win32.join(folder, file)))
  }
  const folders = (env.PATH ?? '').split(delimiter).filter(Boolean)
  return [
    'google-chrome-stable',
    'google-chrome',
    'microsoft-edge-stable',
    'chromium',
    'chromium-browser',
  ].flatMap((name) => folders.map((folder) => posix.join(folder, name)))
}
