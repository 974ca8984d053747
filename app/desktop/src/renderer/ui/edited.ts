import { createSignal } from 'solid-js'

/** A text that somebody else has changed while the user did, too. */
export interface EditConflict {
  /** Nothing where nobody has, or where both have made the same of it. */
  theirs: () => string | undefined
  takeTheirs: () => void
  keepMine: () => void
}

/** What is stored, until the user changes it: a newer record must not replace what was typed. Nor may what was typed
 * replace unseen what others have written since. */
export function createEdited<Value extends string>(stored: () => Value) {
  const [edited, setEdited] = createSignal<{ value: Value; from: Value }>()
  const value = () => edited()?.value ?? stored()
  const conflict: EditConflict = {
    theirs() {
      const mine = edited()
      return mine && ![mine.from, mine.value].includes(stored()) ? stored() : undefined
    },
    takeTheirs: () => void setEdited(),
    keepMine: () => void setEdited({ value: value(), from: stored() }),
  }
  const edit = (value: Value) => void setEdited((before) => ({ value, from: before?.from ?? stored() }))
  return [value, edit, conflict] as const
}
