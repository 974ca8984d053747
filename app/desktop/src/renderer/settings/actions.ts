import { createSignal } from 'solid-js'

export interface Notice {
  text: string
  isError: boolean
}

/** Notice that shows the result of the last action in a section. */
export function createNotices() {
  const [notice, setNotice] = createSignal<Notice>()
  const clear = () => setNotice()

  /** Creates an action for one button, or for several that exclude each other. Only one run is possible at a time.
   * With `shownMs`, the notice of a success disappears after that time. */
  function createAction(shownMs?: number) {
    const [busy, setBusy] = createSignal(false)
    return {
      busy,
      /** Runs `work`, which returns the notice for success. After a failure the notice is the error's message, or
       * `failure` if that is empty. */
      async run(work: () => Promise<string | undefined>, failure: string): Promise<void> {
        if (busy()) return
        setBusy(true)
        clear()
        try {
          const text = await work()
          if (!text) return
          const told = setNotice({ text, isError: false })
          if (shownMs) setTimeout(() => notice() === told && clear(), shownMs)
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
