/** Runs an action at once. If the user is pressing the mouse button, runs the action after its release. For error
 * messages that appear when a field loses the focus: such a message could move the control that the user is clicking,
 * and the click would be lost. */
export function afterPress(act: () => void): void {
  if (document.querySelector(':active')) addEventListener('pointerup', () => setTimeout(act), { once: true })
  else act()
}
