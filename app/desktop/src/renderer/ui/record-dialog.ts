import { createStaleGuard } from '@quillmere/domain/concurrency'
import { createSignal } from 'solid-js'
import { messageOf } from '../lib/log.ts'

export type RecordDialog<Item> = ReturnType<typeof createRecordDialog<Item>>

/** A dialog that creates a record, or edits the one it was opened with. What the user typed stays in the dialog while
 * it is saving and after an error. */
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
    /** The record to edit, or `undefined` for a new one. Can change to a newer copy while the dialog is open. */
    editing,
    submitting,
    error,
    setError,
    /** Runs `work`, closes the dialog and resolves to `true`. If the user closes the dialog earlier, the result of the
     * save is ignored, even if the dialog has been opened again. `work` can check whether the user is still waiting. */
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
    /** Opens the dialog. Without a record, it creates a new one. */
    show(item?: Item): void {
      isThisOpening = openings.begin()
      setSubmitting(false)
      setError('')
      setEditing(() => item)
      setOpen(true)
    },
    /** Loads the newest copy of the edited record, which others may have changed since it was listed. Saving must not
     * undo their changes in fields that the user leaves alone. */
    async renew(read: (item: Item) => Promise<Item>): Promise<void> {
      const isStillOpen = isThisOpening
      const newest = await read(editing()!)
      if (isStillOpen()) setEditing(() => newest)
    },
    close,
  }
}
