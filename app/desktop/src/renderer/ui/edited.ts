import { createSignal } from 'solid-js'

/** A text that somebody else has changed while the user was editing it. */
export interface EditConflict {
  /** Returns the other person's text, or `undefined` if there is no conflict or both texts are equal. */
  theirs: () => string | undefined
  takeTheirs: () => void
  keepMine: () => void
}

/** Makes a stored text editable. Once the user has edited the text, a newer stored version no longer replaces it. If
 * somebody else has changed the stored text meanwhile, `conflict` returns their version, so that saving does not
 * silently overwrite it. */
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
