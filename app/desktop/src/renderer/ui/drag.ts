interface Drag {
  /** Called with the distance in pixels from the point where the drag began. */
  onMove: (x: number, y: number) => void
  onEnd: () => void
}

let end: (() => void) | undefined

/** Follows the pointer after a press until it is released or the drag is cancelled, even outside the window. A new
 * drag ends the previous one. The returned function ends this drag early: call it when the component is disposed. */
export function startDrag(press: PointerEvent, drag: Drag): () => void {
  end?.()
  const handle = press.target instanceof Element ? press.target : undefined
  const listeners = new AbortController()
  const finish = () => {
    if (end !== finish) return
    end = undefined
    listeners.abort()
    drag.onEnd()
  }
  end = finish
  const ofThisPointer = (act: (event: PointerEvent) => void) => (event: PointerEvent) => {
    if (event.pointerId === press.pointerId) act(event)
  }
  const options = { signal: listeners.signal }
  document.addEventListener(
    'pointermove',
    ofThisPointer((event) => drag.onMove(event.clientX - press.clientX, event.clientY - press.clientY)),
    options,
  )
  for (const name of ['pointerup', 'pointercancel'] as const)
    document.addEventListener(name, ofThisPointer(finish), options)
  handle?.setPointerCapture(press.pointerId)
  return finish
}
