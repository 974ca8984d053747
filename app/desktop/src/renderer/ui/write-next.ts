import { createSignal } from 'solid-js'

/** Where the focus was when its user asked to write. */
const [askedAt, setAskedAt] = createSignal<Element | null>(null)

export { askedAt, setAskedAt }

/** Whoever opens a task goes on in its composer, as soon as that takes text, and unless they have gone elsewhere
 * meanwhile. */
export const writeNext = (): void => void setAskedAt(document.activeElement)
