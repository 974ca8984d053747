import { type Accessor, createMemo, createSignal, onCleanup, onMount } from 'solid-js'

interface VirtualRowsOptions {
  /** One key for each row, such as a record's id, from top to bottom. */
  keys: Accessor<readonly string[]>
  scroller: () => HTMLElement
  /** Expected height in pixels of a row that has not been measured yet. */
  estimate: number
  /** Space between two rows in pixels. */
  gap: number
  /** Number of rows that are rendered above and below the visible ones. */
  overscan: number
}

/** Computes which rows of a long list are in view and have to be rendered, and where. While a row stays rendered, it
 * keeps its element, even if its position in the list changes. */
export function createVirtualRows({ keys, scroller, estimate, gap, overscan }: VirtualRowsOptions) {
  const heights = new Map<string, number>()
  const [measured, countMeasured] = createSignal(0)
  const [top, setTop] = createSignal(0)
  const [height, setHeight] = createSignal(0)
  /** Key of the focused row. This row stays rendered even if it is scrolled out of view, because removing it would
   * lose the focus. */
  const [held, setHeld] = createSignal('')

  const indexes = createMemo(() => new Map(keys().map((key, index) => [key, index])))
  /** Start position of each row in pixels, followed by the end of the last row. */
  const starts = createMemo(() => {
    measured()
    const starts = [0]
    for (const key of keys()) starts.push(starts.at(-1)! + (heights.get(key) ?? estimate) + gap)
    return starts
  })

  const shown = createMemo(
    () => {
      const from = Math.max(0, rowAt(starts(), top()) - overscan)
      const to = rowAt(starts(), top() + height()) + overscan + 1
      const rows = keys().slice(from, to)
      const index = indexes().get(held()) ?? from
      if (index < from) rows.unshift(held())
      if (index >= to) rows.push(held())
      return rows
    },
    [],
    { equals: (before, now) => before.length === now.length && before.every((key, at) => key === now[at]) },
  )

  const readView = () => {
    setTop(scroller().scrollTop)
    setHeight(scroller().clientHeight)
  }

  const keyOf = new WeakMap<Element, string>()
  const rowSizes = new ResizeObserver((entries) => {
    let above = 0
    for (const { target, borderBoxSize } of entries) {
      const key = keyOf.get(target)!
      const index = indexes().get(key)
      const size = borderBoxSize[0]!.blockSize
      const grown = size - (heights.get(key) ?? estimate)
      // A removed row reports a height of 0. Ignore that.
      if (index === undefined || !target.isConnected || !grown) continue
      heights.set(key, size)
      if (starts()[index + 1]! <= scroller().scrollTop) above += grown
    }
    countMeasured((count) => count + 1)
    // If rows above the view have changed their height, scroll by the difference, so that the visible rows stay where
    // they are.
    if (above) scroller().scrollTop += above
  })
  const viewSize = new ResizeObserver(readView)
  onMount(() => {
    readView()
    viewSize.observe(scroller())
  })
  onCleanup(() => {
    rowSizes.disconnect()
    viewSize.disconnect()
  })

  return {
    shown,
    readView,
    totalSize: () => Math.max(0, starts().at(-1)! - gap),
    startOf: (key: string): number => starts()[indexes().get(key) ?? 0]!,
    /** Returns the end position of a row, including the gap below it. */
    endOf: (key: string): number => starts()[(indexes().get(key) ?? -1) + 1]!,
    /** Updates a row's height whenever the size of its content changes. */
    measure(content: Element, key: string): void {
      keyOf.set(content, key)
      rowSizes.observe(content)
      onCleanup(() => rowSizes.unobserve(content))
    },
    hold: setHeld,
    /** Scrolls a row into view, unless it is already visible. */
    reveal(key: string): void {
      const start = starts()[indexes().get(key)!]!
      const end = starts()[indexes().get(key)! + 1]!
      if (start >= top() && end <= top() + height()) return
      scroller().scrollTop = start - (height() - (end - start)) / 2
      readView()
    },
  }
}

/** Returns the index of the last row that starts at or before the given position in pixels. */
function rowAt(starts: readonly number[], index: number): number {
  let low = 0
  let high = starts.length - 1
  while (low < high) {
    const middle = Math.ceil((low + high) / 2)
    if (starts[middle]! <= index) low = middle
    else high = middle - 1
  }
  return low
}
