import { onCleanup } from 'solid-js'

/** Calls `onPress` for every press outside the given elements, as long as the owner lives. The press goes on to
 * its target. An element that a portal placed elsewhere counts as inside when it is named. */
export function onPressOutside(inside: () => (Element | undefined)[], onPress: () => void): void {
  const listen = (event: PointerEvent) => {
    const target = event.target
    if (target instanceof Node && inside().some((element) => element?.contains(target))) return
    onPress()
  }
  document.addEventListener('pointerdown', listen, true)
  onCleanup(() => document.removeEventListener('pointerdown', listen, true))
}
