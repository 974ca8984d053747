import { onCleanup } from 'solid-js'
import { question } from './question.ts'

/** Calls `onPress` when the user presses anywhere outside the given elements. The pressed element still gets the
 * event. If a part of the caller is rendered at the end of the document, such as a menu, list that part as well. */
export function onPressOutside(inside: () => (Element | undefined)[], onPress: () => void): void {
  const listen = (event: PointerEvent) => {
    // A question is shown above everything else. If a picker has asked it, a click on the answer must not close the
    // picker.
    if (question()) return
    const target = event.target
    if (target instanceof Node && inside().some((element) => element?.contains(target))) return
    onPress()
  }
  document.addEventListener('pointerdown', listen, true)
  onCleanup(() => document.removeEventListener('pointerdown', listen, true))
}
