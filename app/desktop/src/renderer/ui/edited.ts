import { createSignal } from 'solid-js'

/** What is stored, until the user changes it: a newer record must not replace what was typed. */
export function createEdited<Value extends string>(stored: () => Value) {
  const [edited, setEdited] = createSignal<Value>()
  return [() => edited() ?? stored(), (value: Value) => void setEdited(() => value)] as const
}
