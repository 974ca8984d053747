/** A double click presses a button once. Its second press would fall on what the first one has brought, or undo it. */
export function countDoubleClicksOnce(): void {
  const skip = (event: MouseEvent) => {
    if (event.detail === 0 || event.detail % 2 || !(event.target as Element).closest('button, a')) return
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  addEventListener('click', skip, true)
}
