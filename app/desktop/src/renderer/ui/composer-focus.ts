import { createSignal } from 'solid-js'

/** The element that had the focus when the user opened a task. If another element has the focus when the composer is
 * ready, the user has moved the focus, and the composer must not take it away. */
const [requestedAt, setRequestedAt] = createSignal<Element | null>(null)

export { requestedAt, setRequestedAt }

/** Called when the user opens a task. The composer is focused as soon as it accepts text, unless the user has moved
 * the focus meanwhile. */
export const requestComposerFocus = (): void => void setRequestedAt(document.activeElement)
