import { createStaleGuard } from '@quillmere/domain/concurrency'
import { createMemo, createSignal } from 'solid-js'

/** The fields of a form. Each shows what is stored until the user types into it, whenever that arrives. */
export function createDraft<Fields extends object>(stored: () => Fields) {
  const [typed, setTyped] = createSignal<Partial<Fields>>({})
  const values = createMemo((): Fields => ({ ...stored(), ...typed() }))
  const forms = createStaleGuard()
  let isThisForm = forms.begin()

  return {
    values,
    type: (fields: Partial<Fields>) => setTyped((before) => ({ ...before, ...fields })),
    /** Whether something has not been saved. */
    isChanged: () =>
      (Object.keys(typed()) as (keyof Fields)[]).some((name) => typed()[name] !== stored()[name]),
    /** Forgets what was typed: the form is for something else now. */
    reset(): void {
      isThisForm = forms.begin()
      setTyped({})
    },
    /** What the form holds now, to be sent. Its answer may find another form, or fields that were typed into since. */
    send() {
      const sent = values()
      return {
        values: sent,
        isStillShown: isThisForm,
        /** From now on these fields follow what is stored. */
        markStored: () =>
          setTyped((now) => {
            const later = Object.entries(now).filter(([name, value]) => value !== sent[name as keyof Fields])
            return Object.fromEntries(later) as Partial<Fields>
          }),
      }
    },
  }
}
