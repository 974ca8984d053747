/** For what a field says when it is left: a button below it would move away between the press and the release, and the
 * press would be lost. */
export function afterPress(act: () => void): void {
  if (document.querySelector(':active')) addEventListener('pointerup', () => setTimeout(act), { once: true })
  else act()
}
