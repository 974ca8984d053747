import { createSignal } from 'solid-js'

export interface Notice {
  text: string
  isError: boolean
}

/** The line on which a section tells how its last action ended. */
export function createNotices() {
  const [notice, setNotice] = createSignal<Notice>()
  const clear = () => setNotice()

  /** One button's work, or that of several that exclude each other: it runs once at a time. With `shownMs` the notice of a
   * success disappears after that time. */
  function createAction(shownMs?: number) {
    const [busy, setBusy] = createSignal(false)
    return {
      busy,
      /** The work answers what to tell of its success. A failure is told in its own words, or else in the given
       * ones. */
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
