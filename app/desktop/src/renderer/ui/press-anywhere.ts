const CONTROLS = 'button, a, input, textarea, select, summary, [contenteditable="true"]'

/** Selects a card when the user clicks anywhere on it, except on a button or another control in it. Keyboard and
 * screen reader users press the card's title instead. */
export function pressAnywhere(card: HTMLElement, choose: () => void): void {
  card.addEventListener('click', ({ target }) => {
    if (target instanceof Element && !target.closest(CONTROLS)) choose()
  })
}
