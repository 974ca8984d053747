import { createSignal, onCleanup } from 'solid-js'
import { startDrag } from './drag.ts'

interface Limits {
  storageKey: string
  initial: number
  min: number
  max: number
  /** Direction in which the user drags the handle to make the pane wider. */
  grows: 'right' | 'left'
}

/** The width of a pane at the side of a page. The user changes it by dragging. It is stored, so that it is the same
 * after a restart. */
export function createPaneWidth({ storageKey, initial, min, max, grows }: Limits) {
  const clampWidth = (width: number) => Math.round(Math.min(max, Math.max(min, width)))
  const stored = Number.parseFloat(localStorage.getItem(storageKey) ?? '')
  const [width, setWidth] = createSignal(Number.isFinite(stored) ? clampWidth(stored) : initial)
  const store = () => localStorage.setItem(storageKey, String(width()))
  const direction = grows === 'right' ? 1 : -1
  let endResize = () => {}
  onCleanup(() => endResize())
  return {
    grows,
    width,
    startResize(press: PointerEvent): void {
      press.preventDefault()
      const from = width()
      document.body.classList.add('resizing-columns')
      endResize = startDrag(press, {
        onMove: (x) => setWidth(clampWidth(from + x * direction)),
        onEnd() {
          document.body.classList.remove('resizing-columns')
          store()
        },
      })
    },
    /** Resizes the pane by keyboard. Positive numbers move the handle to the right. */
    moveHandle(pixels: number): void {
      setWidth(clampWidth(width() + pixels * direction))
      store()
    },
  }
}

export type PaneWidth = ReturnType<typeof createPaneWidth>
