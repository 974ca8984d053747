// Starts the packaged application. Each installed version contains its own copy of this script, and the
// launcher runs the copy of the current version.
import { basename, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { showConfirmDialog, showFailure } from '../app/desktop/src/host/dialogs.ts'
import { acquireHomeLock } from '../app/desktop/src/host/home-lock.mjs'
import { appFolder } from '../app/desktop/src/main/shell/app-info.ts'
import { quillmereHomePath } from '../app/desktop/src/main/shell/home.ts'
import { currentVersionFolder, markAsUsed, rollBack } from '../app/desktop/src/main/shell/updates/versions.ts'
import { launch } from './launch.ts'

markAsUsed()
const program = () => {
  const folder = currentVersionFolder()
  return { node: join(folder, basename(process.execPath)), mainScript: join(folder, 'main', 'start.js') }
}
const failed = async (error: Error) => {
  console.error(error.message)
  await showFailure(error.message)
  return 1
}
/** Makes the previous version current again after a failed start, because a new release may not run on this machine.
 * Returns false if there is no previous version. */
async function hasVersionBefore(): Promise<boolean> {
  const failed = basename(currentVersionFolder())
  const version = await rollBack()
  if (!version) return false
  // Wait until the browser of the failed version has exited. Until then, another start would only open a window in that
  // browser.
  await sleep(1000)
  const text = `Quillmere ${failed} could not be started. This is version ${version} again.`
  console.error(text)
  void showFailure(text)
  return true
}
acquireHomeLock(quillmereHomePath(), showConfirmDialog, showFailure)
  .then((home) => launch(program, join(appFolder(), 'cloud', 'main.js'), home, hasVersionBefore))
  .catch(failed)
  .then(process.exit)
