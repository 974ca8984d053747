const CONTROLS = 'button, a, input, textarea, select, summary, [contenteditable="true"]'

/** A press anywhere on a card chooses it, unless it belongs to one of the card's controls. The keyboard and a screen reader
 * press the title. */
export function pressAnywhere(card: HTMLElement, choose: () => void): void {
  card.addEventListener('click', ({ target }) => {
    if (target instanceof Element && !target.closest(CONTROLS)) choose()
  })
}
