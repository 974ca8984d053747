// JavaScript, because `npm start` looks for the browser before it installs the packages that run TypeScript.
import { accessSync, constants, existsSync, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { delimiter, posix, win32 } from 'node:path'

/** @param {string} file */
function canRun(file) {
  // Check `existsSync` first: nearly all candidates are missing, and the exception of `accessSync` takes much longer.
  if (!existsSync(file)) return false
  try {
    accessSync(file, constants.X_OK)
    return true
  } catch {
    return false
  }
}

/** Returns an error message that says how to install a suitable browser on this system. */
export function missingBrowserMessage() {
  const system = existsSync('/etc/os-release') ? readFileSync('/etc/os-release', 'utf8') : ''
  let advice = 'Install one of them'
  if (/^ID=ubuntu$/m.test(system))
    advice =
      "Install Google Chrome from https://www.google.com/chrome (Ubuntu's Chromium may not use our folder)"
  else if (/^ID(_LIKE)?=.*debian/m.test(system))
    advice = 'Install one with "sudo apt install chromium zenity"'
  return (
    'Quillmere shows its window with an installed browser: Google Chrome, Microsoft Edge or Chromium. ' +
    `None was found. ${advice}, or set QUILLMERE_BROWSER to the path of its program.`
  )
}

/** Returns the path of the first Chromium-family browser on this machine. Browsers from snap packages cannot write
 * to hidden folders such as `~/.quillmere`. They are used only if there is no other browser, because their folder comes
 * last in the search path.
 * @returns {string | undefined} */
export const findBrowser = () => process.env.QUILLMERE_BROWSER || candidates().find(canRun)

/** @returns {string[]} */
function candidates() {
  const { env, platform } = process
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
