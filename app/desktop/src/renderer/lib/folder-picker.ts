import { createSignal } from 'solid-js'
import { getBridge } from './bridge.ts'
import { messageOf } from './log.ts'

/** The system's dialog for a folder. It leaves the window free, and its answer comes after it has closed: whoever acts
 * on the folder waits for `answered` first. A dialog that is cancelled or fails takes no folder. */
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
    /** Nothing while no dialog is open. */
    answered,
    ask(defaultPath: string): void {
      const asked = question(defaultPath).then(() => {
        if (answered() === asked) setAnswered()
      })
      setAnswered(asked)
    },
  }
}
