const CONTROLS = 'button, a, input, textarea, select, summary, [contenteditable="true"]'

/** Selects a card on a click anywhere on it, except on the card's own controls. Keyboard and screen reader users press
 * the title. */
export function pressAnywhere(card: HTMLElement, choose: () => void): void {
  card.addEventListener('click', ({ target }) => {
    if (target instanceof Element && !target.closest(CONTROLS)) choose()
  })
}
