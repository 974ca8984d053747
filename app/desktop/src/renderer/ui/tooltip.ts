import { createEffect, onCleanup } from 'solid-js'
import { clamp } from './floating.ts'
import './tooltip.css'

const EDGE_PX = 8
const GAP_PX = 6

let bubble: HTMLElement | undefined
/** The element whose tooltip is shown. */
let owner: HTMLElement | undefined

/** Gives an element a tooltip, shown while the pointer or the keyboard focus is on the element. Unlike the browser's
 * own tooltip, it appears at once, and for the keyboard focus as well. While `text` returns an empty string, no
 * tooltip is shown. */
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

/** Creates the element that shows all tooltips of the page. Screen readers ignore it, because each element has its
 * tooltip's text in `aria-description`. */
function makeBubble(): HTMLElement {
  const made = document.createElement('div')
  made.className = 'tip'
  made.ariaHidden = 'true'
  document.body.append(made)
  // Hide the tooltip if its element is scrolled away from the pointer: no "pointerleave" event reports that. Ignore
  // other scrolling, for example of a conversation that scrolls to a new message.
  document.addEventListener(
    'scroll',
    ({ target }) => owner && (target as Node).contains(owner) && hide(owner),
    true,
  )
  return made
}
