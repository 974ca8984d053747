/** How far beyond the view rows are filled already, so that nobody sees an empty one. */
const AHEAD_PX = 800

interface LazyRow {
  id: string
  element: HTMLElement
  isFilled: () => boolean
  fill: () => void
}
export type LazyRows = ReturnType<typeof createLazyRows>

/** The rows of a long list, one below the other. Each is an empty box of about the right height until the view comes
 * near it for the first time. */
export function createLazyRows(scroller: () => HTMLElement, list: () => HTMLElement) {
  const byElement = new WeakMap<Element, LazyRow>()
  const byId = new Map<string, LazyRow>()
  const rowAt = (index: number) => byElement.get(list().children[index]!)!

  /** The first row that ends below a place. */
  function indexAt(top: number): number {
    let low = 0
    let high = list().childElementCount
    while (low < high) {
      const middle = (low + high) >> 1
      const { element } = rowAt(middle)
      if (element.offsetTop + element.offsetHeight > top) high = middle
      else low = middle + 1
    }
    return low
  }

  return {
    add(row: LazyRow): void {
      byElement.set(row.element, row)
      byId.set(row.id, row)
    },
    remove(row: LazyRow): void {
      if (byId.get(row.id) === row) byId.delete(row.id)
    },
    elementOf: (id: string): HTMLElement | undefined => byId.get(id)?.element,
    /** The first row in view. */
    first(): LazyRow | undefined {
      const index = indexAt(scroller().scrollTop)
      return index < list().childElementCount ? rowAt(index) : undefined
    },
    /** Fills the rows in and around the view, and tells whether there were any to fill. */
    fill(): boolean {
      const { scrollTop, clientHeight } = scroller()
      const empty: LazyRow[] = []
      for (let index = indexAt(scrollTop - AHEAD_PX); index < list().childElementCount; index++) {
        const row = rowAt(index)
        if (row.element.offsetTop > scrollTop + clientHeight + AHEAD_PX) break
        if (!row.isFilled()) empty.push(row)
      }
      for (const row of empty) row.fill()
      return empty.length > 0
    },
  }
}
