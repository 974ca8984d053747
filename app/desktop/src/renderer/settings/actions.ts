import { createSignal } from 'solid-js'

export interface Notice {
  text: string
  isError: boolean
}

/** Manages the notice in which a section of the settings shows the result of the last action, such as "Changes
 * saved.". */
export function createNotices() {
  const [notice, setNotice] = createSignal<Notice>()
  const clear = () => setNotice()

  /** Creates an action for a button, or for several buttons of which only one may run at a time. If `shownMs` is set,
   * the notice of a success disappears after this time. */
  function createAction(shownMs?: number) {
    const [busy, setBusy] = createSignal(false)
    return {
      busy,
      /** Runs `work` and shows the text that it returns. If `work` fails, shows the message of the error, or
       * `failure` if the error has none. */
      async run(work: () => Promise<string | undefined>, failure: string): Promise<void> {
        if (busy()) return
        setBusy(true)
        clear()
        try {
          const text = await work()
          if (!text) return
          const shown = setNotice({ text, isError: false })
          if (shownMs) setTimeout(() => notice() === shown && clear(), shownMs)
        } catch (error) {
          setNotice({ text: (error instanceof Error && error.message) || failure, isError: true })
        } finally {
          setBusy(false)
        }
      },
    }
  }
  return { notice, clear, createAction }
}
