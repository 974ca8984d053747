import { createEffect, onCleanup } from 'solid-js'
import { clamp } from './floating.ts'
import './tooltip.css'

const EDGE_PX = 8
const GAP_PX = 6

let bubble: HTMLElement | undefined
/** The element whose text is shown. */
let owner: HTMLElement | undefined

/** Shows a text next to an element while the pointer or the keyboard focus is on it. The text appears at once, and also
 * where the browser's own tooltip never appears. An empty text shows nothing. */
export function bindTooltip(element: HTMLElement, text: () => string): void {
  createEffect(() => {
    element.setAttribute('aria-description', text())
    if (owner === element) show(element, text())
  })
  element.addEventListener('pointerenter', () => show(element, text()))
  element.addEventListener('pointerleave', () => hide(element))
  element.addEventListener('focus', () => element.matches(':focus-visible') && show(element, text()))
  element.addEventListener('blur', () => hide(element))
  onCleanup(() => hide(element))
}

function show(element: HTMLElement, text: string): void {
  if (!text) return
  bubble ??= makeBubble()
  owner = element
  bubble.textContent = text
  bubble.hidden = false
  const anchor = element.getBoundingClientRect()
  const { width, height } = bubble.getBoundingClientRect()
  const above = anchor.top - GAP_PX - height
  const top = above >= EDGE_PX ? above : anchor.bottom + GAP_PX
  const left = clamp(anchor.left + (anchor.width - width) / 2, EDGE_PX, innerWidth - EDGE_PX - width)
  bubble.style.translate = `${Math.round(left)}px ${Math.round(top)}px`
}

function hide(element: HTMLElement): void {
  if (owner !== element || !bubble) return
  owner = undefined
  bubble.hidden = true
}

/** Creates the tooltip for the whole page. Screen readers ignore it and read the text from the element itself. */
function makeBubble(): HTMLElement {
  const made = document.createElement('div')
  made.className = 'tip'
  made.ariaHidden = 'true'
  document.body.append(made)
  // Scrolling moves an element away from the pointer without a "pointerleave" event. Ignore scrolling that does not
  // move the element, such as in a conversation that scrolls by itself.
  document.addEventListener(
    'scroll',
    ({ target }) => owner && (target as Node).contains(owner) && hide(owner),
    true,
  )
  return made
}
