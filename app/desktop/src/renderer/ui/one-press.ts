/** Counts a double click on a button or link as a single click. The second click would hit what the first one has
 * opened, or undo its effect. With `data-each-press`, every click counts, for buttons that users click several times in
 * a row. */
export function countDoubleClicksOnce(): void {
  const skip = (event: MouseEvent) => {
    const once = 'a, button:not([data-each-press])'
    if (event.detail === 0 || event.detail % 2 || !(event.target as Element).closest(once)) return
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  addEventListener('click', skip, true)
}
