import { createStaleGuard } from '@quillmere/domain/concurrency'
import { createSignal } from 'solid-js'
import { messageOf } from '../lib/log.ts'

export type RecordDialog<Item> = ReturnType<typeof createRecordDialog<Item>>

/** State of a dialog that creates a record or edits an existing one. The text that the user has typed is kept while
 * the dialog is saving, and after an error. */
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
    /** Calls `work` to save the record, then closes the dialog and resolves to `true`. If the user closes the dialog
     * before `work` has ended, the result is ignored, even if the dialog has been opened again. `work` can call
     * `isWanted` to find out whether its result is still needed. */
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
    /** Opens the dialog for a record. Without a record, the dialog creates a new one. */
    show(item?: Item): void {
      isThisOpening = openings.begin()
      setSubmitting(false)
      setError('')
      setEditing(() => item)
      setOpen(true)
    },
    /** Loads the newest version of the edited record. Other people may have changed the record since the list was
     * loaded, and saving must not undo their changes to fields that the user leaves alone. */
    async renew(read: (item: Item) => Promise<Item>): Promise<void> {
      const isStillOpen = isThisOpening
      const newest = await read(editing()!)
      if (isStillOpen()) setEditing(() => newest)
    },
    close,
  }
}
