import { createSignal } from 'solid-js'

/** The element that had the focus when the user opened a task. If another element has the focus by the time the
 * composer is ready, the user has moved it, and the composer must not take it. */
const [requestedAt, setRequestedAt] = createSignal<Element | null>(null)

export { requestedAt, setRequestedAt }

/** Called when the user opens a task. The composer is focused as soon as it accepts text, unless the user has moved
 * the focus meanwhile. */
export const requestComposerFocus = (): void => void setRequestedAt(document.activeElement)
