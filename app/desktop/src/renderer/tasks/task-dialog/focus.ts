import { type Accessor, createComputed, createEffect, on } from 'solid-js'
import { tabStops } from '../../ui/focus.ts'

/** Disabled fields lose the focus. Gives it back when they can be used again, to the first of them if none had it,
 * unless the user has gone elsewhere. */
export function keepFocusWhileDisabled(fields: () => HTMLElement, disabled: Accessor<boolean>): void {
  let before: Element | null = null
  // Computed before the change reaches the document; the effect comes after it.
  createComputed(() => {
    if (disabled()) before = document.activeElement
  })
  createEffect(
    on(disabled, (isDisabled) => {
      const at = document.activeElement
      const isLost = at === document.body || at?.getAttribute('role') === 'dialog'
      if (isDisabled || !isLost) return
      const own = before instanceof HTMLElement && fields().contains(before) ? before : tabStops(fields())[0]
      own?.focus()
    }),
  )
}
