import { createSignal } from 'solid-js'
import { getBridge } from './bridge.ts'
import { messageOf } from './log.ts'

/** Opens the system's folder dialog. The page stays usable meanwhile, and the result arrives after the dialog has
 * closed, so wait for `answered` before using the folder. A cancelled or failed dialog selects no folder. */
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
    /** `undefined` while no dialog is open. */
    answered,
    ask(defaultPath: string): void {
      const asked = question(defaultPath).then(() => {
        if (answered() === asked) setAnswered()
      })
      setAnswered(asked)
    },
  }
}
