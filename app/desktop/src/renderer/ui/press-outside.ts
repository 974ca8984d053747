import { onCleanup } from 'solid-js'
import { question } from './question.ts'

/** Calls `onPress` for every press outside the given elements while the owner exists. The press still reaches its
 * target. An element that a portal has moved elsewhere counts as inside only if it is listed. */
export function onPressOutside(inside: () => (Element | undefined)[], onPress: () => void): void {
  const listen = (event: PointerEvent) => {
    // A question is shown above everything. Answering it is not a press outside the picker that asked it.
    if (question()) return
    const target = event.target
    if (target instanceof Node && inside().some((element) => element?.contains(target))) return
    onPress()
  }
  document.addEventListener('pointerdown', listen, true)
  onCleanup(() => document.removeEventListener('pointerdown', listen, true))
}
