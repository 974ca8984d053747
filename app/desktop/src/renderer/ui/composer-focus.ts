import { createSignal } from 'solid-js'

/** The element that had the focus when focus for the composer was requested. */
const [requestedAt, setRequestedAt] = createSignal<Element | null>(null)

export { requestedAt, setRequestedAt }

/** Called when the user opens a task. Focuses its composer as soon as it accepts text, unless the user has moved the
 * focus meanwhile. */
export const requestComposerFocus = (): void => void setRequestedAt(document.activeElement)
