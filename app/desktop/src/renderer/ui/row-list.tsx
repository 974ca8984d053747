import { createMemo, createSignal, For, type JSX, onCleanup, onMount } from 'solid-js'
import { clamp } from './floating.ts'
import './row-list.css'

interface RowListProps<Row> {
  rows: readonly Row[]
  rowHeight: number
  label: string
  /** Renders a row, which is a single control. Pass `tabIndex` on to the control: Tab reaches only one row, and the
   * arrow keys move to the others. */
  children: (row: () => Row, tabIndex: () => 0 | -1) => JSX.Element
}

/** Number of rows that are rendered above and below the visible ones, so that scrolling shows no gaps. */
const OVERSCAN = 8

/** A scrollable list whose rows all have the same height. Only the rows in view are rendered, so the list can have any
 * length. */
export function RowList<Row>(props: RowListProps<Row>) {
  let list!: HTMLDivElement
  const [view, setView] = createSignal({ top: 0, height: 0 })
  /** Index of the row that has the focus, or that had it last. */
  const [held, setHeld] = createSignal(0)
  const current = () => clamp(held(), 0, Math.max(0, props.rows.length - 1))

  const shown = createMemo(
    () => {
      const { top, height } = view()
      const from = Math.max(0, Math.floor(top / props.rowHeight) - OVERSCAN)
      const to = Math.min(props.rows.length, Math.ceil((top + height) / props.rowHeight) + OVERSCAN)
      const rows = Array.from({ length: Math.max(0, to - from) }, (_, index) => from + index)
      const isAway = current() < from || current() >= to
      return isAway && props.rows.length ? [...rows, current()] : rows
    },
    [],
    { equals: (before, now) => before.length === now.length && before.every((row, at) => row === now[at]) },
  )

  const readView = () => setView({ top: list.scrollTop, height: list.clientHeight })
  onMount(() => {
    readView()
    const size = new ResizeObserver(readView)
    size.observe(list)
    onCleanup(() => size.disconnect())
  })

  function moveFocus(event: KeyboardEvent): void {
    const page = Math.max(1, Math.floor(list.clientHeight / props.rowHeight) - 1)
    const next = {
      ArrowDown: current() + 1,
      ArrowUp: current() - 1,
      PageDown: current() + page,
      PageUp: current() - page,
      Home: 0,
      End: props.rows.length - 1,
    }[event.key]
    if (next === undefined || event.defaultPrevented) return
    event.preventDefault()
    const row = clamp(next, 0, props.rows.length - 1)
    setHeld(row)
    const control = list.querySelector<HTMLElement>(`[data-row="${row}"] > *`)
    control?.focus({ preventScroll: true })
    control?.scrollIntoView({ block: 'nearest' })
  }

  return (
    <div
      ref={list}
      class="row-list"
      role="toolbar"
      aria-orientation="vertical"
      aria-label={props.label}
      on:scroll={readView}
      onKeyDown={moveFocus}
    >
      <div style={{ height: `${props.rows.length * props.rowHeight}px` }}>
        <For each={shown()}>
          {(index) => (
            <div
              data-row={index}
              class="row"
              style={{ height: `${props.rowHeight}px`, top: `${index * props.rowHeight}px` }}
              onFocusIn={() => setHeld(index)}
            >
              {props.children(
                () => props.rows[index]!,
                () => (index === current() ? 0 : -1),
              )}
            </div>
          )}
        </For>
      </div>
    </div>
  )
}
