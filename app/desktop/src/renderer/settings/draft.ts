import { createStaleGuard } from '@quillmere/domain/concurrency'
import { createMemo, createSignal } from 'solid-js'

/** State of a form. Each field shows the stored value, even if that loads later, until the user edits it. */
export function createDraft<Fields extends object>(stored: () => Fields) {
  const [typed, setTyped] = createSignal<Partial<Fields>>({})
  const values = createMemo((): Fields => ({ ...stored(), ...typed() }))
  const forms = createStaleGuard()
  let isThisForm = forms.begin()

  return {
    values,
    type: (fields: Partial<Fields>) => setTyped((before) => ({ ...before, ...fields })),
    /** True if the form has unsaved changes. */
    isChanged: () =>
      (Object.keys(typed()) as (keyof Fields)[]).some((name) => typed()[name] !== stored()[name]),
    /** Discards all edits, because the form is used for another record now. */
    reset(): void {
      isThisForm = forms.begin()
      setTyped({})
    },
    /** Returns the current values for a request. By the time of its response, the form may show another record, or
     * the user may have edited more fields. */
    send() {
      const sent = values()
      return {
        values: sent,
        isStillShown: isThisForm,
        /** Marks the sent values as saved. Fields edited since then keep their edits. */
        markStored: () =>
          setTyped((now) => {
            const later = Object.entries(now).filter(([name, value]) => value !== sent[name as keyof Fields])
            return Object.fromEntries(later) as Partial<Fields>
          }),
      }
    },
  }
}
