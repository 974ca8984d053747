/** Makes a double click on a button or link count as one click. Otherwise the second click would undo the first one,
 * or hit whatever the first one has opened. Buttons that users press many times in a row have `data-each-press`:
 * there every click counts. */
export function countDoubleClicksOnce(): void {
  const skip = (event: MouseEvent) => {
    const once = 'a, button:not([data-each-press])'
    if (event.detail === 0 || event.detail % 2 || !(event.target as Element).closest(once)) return
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  addEventListener('click', skip, true)
}
