import { onCleanup } from 'solid-js'
import { question } from './question.ts'

/** Calls `onPress` for every press outside the given elements, as long as the owner lives. The press goes on to
 * its target. An element that a portal placed elsewhere counts as inside when it is named. */
export function onPressOutside(inside: () => (Element | undefined)[], onPress: () => void): void {
  const listen = (event: PointerEvent) => {
    // It stands over everything: an answer to it is no press on what lies around the picker that has asked.
    if (question()) return
    const target = event.target
    if (target instanceof Node && inside().some((element) => element?.contains(target))) return
    onPress()
  }
  document.addEventListener('pointerdown', listen, true)
  onCleanup(() => document.removeEventListener('pointerdown', listen, true))
}
