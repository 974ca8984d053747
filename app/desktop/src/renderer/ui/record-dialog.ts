import { createStaleGuard } from '@quillmere/domain/concurrency'
import { createSignal } from 'solid-js'
import { messageOf } from '../lib/log.ts'

export type RecordDialog<Item> = ReturnType<typeof createRecordDialog<Item>>

/** A dialog that creates a record, or edits the one it was opened for. What the user typed stays in it while a
 * save runs and after one that failed. */
export function createRecordDialog<Item>() {
  const openings = createStaleGuard()
  let isThisOpening = openings.begin()
  const [open, setOpen] = createSignal(false)
  const [editing, setEditing] = createSignal<Item>()
  const [submitting, setSubmitting] = createSignal(false)
  const [error, setError] = createSignal('')
  function close(): void {
    openings.cancel()
    setOpen(false)
    setSubmitting(false)
  }
  return {
    open,
    /** Nothing in the dialog for a new one. A newer record may follow while the dialog is open. */
    editing,
    submitting,
    error,
    setError,
    /** Saves what is in the dialog and closes it, which is answered with true. How a save ends that the user did not wait
     * for, no later opening hears; the work is told whether anybody still waits for it. */
    async save(work: (isWanted: () => boolean) => Promise<void>, failure: string): Promise<boolean> {
      const isStillOpen = isThisOpening
      setSubmitting(true)
      setError('')
      try {
        await work(isStillOpen)
        if (!isStillOpen()) return false
        close()
        return true
      } catch (error) {
        if (isStillOpen()) setError(messageOf(error) || failure)
        return false
      } finally {
        if (isStillOpen()) setSubmitting(false)
      }
    },
    /** Without a record a new one is made. */
    show(item?: Item): void {
      isThisOpening = openings.begin()
      setSubmitting(false)
      setError('')
      setEditing(() => item)
      setOpen(true)
    },
    /** Takes over what others have changed in the edited record since it was listed: what the user leaves alone in
     * the dialog must not undo it. */
    async renew(read: (item: Item) => Promise<Item>): Promise<void> {
      const isStillOpen = isThisOpening
      const newest = await read(editing()!)
      if (isStillOpen()) setEditing(() => newest)
    },
    close,
  }
}
