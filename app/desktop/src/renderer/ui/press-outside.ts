import { onCleanup } from 'solid-js'
import { question } from './question.ts'

/** Calls `onPress` when the user presses anywhere outside the elements that `inside` returns. The pressed element
 * still gets the event. `inside` must also return parts of the component that are rendered at the end of the
 * document, such as a menu. */
export function onPressOutside(inside: () => (Element | undefined)[], onPress: () => void): void {
  const listen = (event: PointerEvent) => {
    // The question dialog is shown above everything else. If it was opened from a picker, a click on one of
    // its buttons must not close the picker.
    if (question()) return
    const target = event.target
    if (target instanceof Node && inside().some((element) => element?.contains(target))) return
    onPress()
  }
  document.addEventListener('pointerdown', listen, true)
  onCleanup(() => document.removeEventListener('pointerdown', listen, true))
}
