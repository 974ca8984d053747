/** A double click presses a button once. Its second press would fall on what the first one has brought, or undo it.
 * Where people go on step by step, `data-each-press` lets every press count. */
export function countDoubleClicksOnce(): void {
  const skip = (event: MouseEvent) => {
    const once = 'a, button:not([data-each-press])'
    if (event.detail === 0 || event.detail % 2 || !(event.target as Element).closest(once)) return
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  addEventListener('click', skip, true)
}
