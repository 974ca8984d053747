import { createSignal } from 'solid-js'
import { getBridge } from './bridge.ts'
import { messageOf } from './log.ts'

/** Lets the user choose a folder in the system's dialog, and passes the folder to `take`. Cancelling the dialog
 * changes nothing. The page stays usable while the dialog is open, so await `answered()` before reading the chosen
 * folder. */
export function createFolderPicker(take: (path: string) => void, fail: (message: string) => void) {
  const [answered, setAnswered] = createSignal<Promise<void>>()
  async function question(defaultPath: string): Promise<void> {
    try {
      const path = await getBridge()?.filesystem.selectDirectory({ defaultPath })
      if (path) take(path)
    } catch (error) {
      fail(messageOf(error))
    }
  }
  return {
    /** Resolves when the open dialog has closed. `undefined` while no dialog is open. */
    answered,
    ask(defaultPath: string): void {
      const answer = question(defaultPath).then(() => {
        if (answered() === answer) setAnswered()
      })
      setAnswered(answer)
    },
  }
}
