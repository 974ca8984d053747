import { createSignal } from 'solid-js'

/** Where the focus was when its user asked to write. */
const [requestedAt, setRequestedAt] = createSignal<Element | null>(null)

export { requestedAt, setRequestedAt }

/** Whoever opens a task goes on in its composer, as soon as that takes text, and unless they have gone elsewhere
 * meanwhile. */
export const requestComposerFocus = (): void => void setRequestedAt(document.activeElement)
