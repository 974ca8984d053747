const INTERACTIVE = 'button, a, input, textarea, select, summary, [contenteditable="true"]'

/** Whether a press inside a card belongs to one of its controls, so that it does not select the card. */
export const isInteractiveTarget = (target: EventTarget | null): boolean =>
  target instanceof Element && target.closest(INTERACTIVE) !== null
