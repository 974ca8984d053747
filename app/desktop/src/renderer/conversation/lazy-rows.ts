import { onCleanup } from 'solid-js'

/** Whoever passes over a list of conversations, or begins to type, is not held up. */
const DRAW_AFTER_MS = 400
/** How far beyond the view rows are filled already, so that nobody sees an empty one. */
const AHEAD_PX = 800

interface LazyRow {
  id: string
  element: HTMLElement
  isFilled: () => boolean
  fill: () => void
  /** Draws what it holds, without a change of its height. */
  draw: () => void
}
export type LazyRows = ReturnType<typeof createLazyRows>

/** The rows of a long list, one below the other in blocks. Each is a box of about the right height until the view comes
 * near it for the first time. What it holds is drawn before that, in idle moments: the window's search and "select all"
 * know only what is there. */
export function createLazyRows(scroller: () => HTMLElement, list: () => HTMLElement) {
  const byElement = new WeakMap<Element, LazyRow>()
  const byId = new Map<string, LazyRow>()
  const undrawn: LazyRow[] = []
  let timer: ReturnType<typeof setTimeout> | undefined
  let idle = 0
  const drawWhenIdle = () => {
    idle = requestIdleCallback((deadline) => {
      while (undrawn.length && deadline.timeRemaining() > 0) {
        const row = undrawn.pop()!
        if (byId.get(row.id) !== row) continue
        leaveOut(row.element.parentElement!)
        row.draw()
      }
      if (undrawn.length) drawWhenIdle()
      else timer = undefined
    })
  }
  onCleanup(() => {
    clearTimeout(timer)
    cancelIdleCallback(idle)
  })
  const sized = new WeakMap<HTMLElement, number>()
  /** The browser passes over a block that nobody has come near to, but finds and selects what is in it. To do so for each
   * row would cost more than it saves. */
  function leaveOut(block: HTMLElement): void {
    const rows = [...block.children]
    if (sized.get(block) === rows.length || rows.some((row) => byElement.get(row)?.isFilled())) return
    sized.set(block, rows.length)
    block.classList.remove('far')
    block.style.containIntrinsicBlockSize = `${block.offsetHeight}px`
    block.classList.add('far')
  }
  /** Before anybody asks where its rows are: the browser would lay out all that they hold. */
  const takeIn = (block: Element) => block.classList.remove('far')
  /** The first row that ends below a place. */
  function rowBelow(top: number): LazyRow | undefined {
    const block = childBelow(list(), top)
    if (!block) return
    takeIn(block)
    // Places are whole pixels: the last row can seem to end before its block.
    return byElement.get(childBelow(block, top - block.offsetTop) ?? block.lastElementChild!)
  }
  function rowAfter({ element }: LazyRow): LazyRow | undefined {
    const next = element.nextElementSibling ?? element.parentElement!.nextElementSibling?.firstElementChild
    if (!next) return
    takeIn(next.parentElement!)
    return byElement.get(next)
  }

  return {
    add(row: LazyRow): void {
      byElement.set(row.element, row)
      byId.set(row.id, row)
      undrawn.push(row)
      timer ??= setTimeout(drawWhenIdle, DRAW_AFTER_MS)
    },
    remove(row: LazyRow): void {
      if (byId.get(row.id) === row) byId.delete(row.id)
    },
    elementOf: (id: string): HTMLElement | undefined => byId.get(id)?.element,
    /** The first row in view. */
    first: () => rowBelow(scroller().scrollTop),
    /** Fills the rows in and around the view, and tells whether there were any to fill. */
    fill(): boolean {
      const { scrollTop, clientHeight } = scroller()
      const end = scrollTop + clientHeight + AHEAD_PX
      const empty: LazyRow[] = []
      let row = rowBelow(scrollTop - AHEAD_PX)
      for (; row && topOf(row.element) <= end; row = rowAfter(row)) if (!row.isFilled()) empty.push(row)
      for (const row of empty) row.fill()
      return empty.length > 0
    },
  }
}

/** Where a row begins in all that is scrolled. Its own place is measured from its block. */
export const topOf = (row: HTMLElement): number => row.parentElement!.offsetTop + row.offsetTop

function childBelow({ children }: Element, top: number): HTMLElement | undefined {
  let low = 0
  let high = children.length
  while (low < high) {
    const middle = (low + high) >> 1
    const { offsetTop, offsetHeight } = children[middle] as HTMLElement
    if (offsetTop + offsetHeight > top) high = middle
    else low = middle + 1
  }
  return children[low] as HTMLElement | undefined
}
