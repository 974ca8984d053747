/** Runs an action after the current press has ended. For messages that appear when a field loses the focus: they would
 * move the button below between press and release, and the click would be lost. */
export function afterPress(act: () => void): void {
  if (document.querySelector(':active')) addEventListener('pointerup', () => setTimeout(act), { once: true })
  else act()
}
