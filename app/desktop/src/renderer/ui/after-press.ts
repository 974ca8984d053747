/** Runs an action at once, or after the mouse button has been released if it is down. For messages that appear when a
 * field loses the focus: they would move the pressed button away before the release, and its click would be lost. */
export function afterPress(act: () => void): void {
  if (document.querySelector(':active')) addEventListener('pointerup', () => setTimeout(act), { once: true })
  else act()
}
