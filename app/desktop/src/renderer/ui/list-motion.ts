const MOTION_SELECTOR = '[data-motion-id]'
const MOVE_DURATION_MS = 220
const ENTER_DURATION_MS = 180
const EASING = 'cubic-bezier(0.2, 0.8, 0.2, 1)'
/** CSS classes that a component sets on its list while the user scrolls, or while more records are appended.
 * Items are not animated meanwhile. */
const SCROLLING_CLASS = 'is-scrolling'
const APPENDING_CLASS = 'is-appending'

/** Position of each item by id, relative to the top of the list's content. Scrolling the list therefore does not
 * count as a move. */
type Positions = Map<string, { element: HTMLElement; position: { left: number; top: number } }>

/** Animates the items of a list to their new positions when items are added, removed or reordered. Each item needs
 * its id in `data-motion-id`. */
export function bindListMotion(list: HTMLElement): () => void {
  let positions = measureItems(list)
  let signature = itemSignature(list)
  const settle = () => {
    positions = measureItems(list)
    signature = itemSignature(list)
  }
  let frame = requestAnimationFrame(settle)

  const follow = () => {
    const next = itemSignature(list)
    if (next === signature) return
    signature = next
    const before = positions
    positions = measureItems(list)
    const still = list.classList.contains(SCROLLING_CLASS) || list.classList.contains(APPENDING_CLASS)
    if (!still && !prefersReducedMotion()) animate(before, positions)
  }
  const observer = new MutationObserver(() => {
    cancelAnimationFrame(frame)
    frame = requestAnimationFrame(follow)
  })
  observer.observe(list, { childList: true })
  return () => {
    observer.disconnect()
    cancelAnimationFrame(frame)
  }
}

function animate(before: Positions, now: Positions): void {
  for (const [id, { element, position }] of now) {
    const old = before.get(id)?.position
    if (old) moveFrom(element, old.left - position.left, old.top - position.top)
    else fadeIn(element)
  }
}

export function fadeIn(element: HTMLElement): void {
  element.animate([{ opacity: 0.36 }, { opacity: 1 }], { duration: ENTER_DURATION_MS, easing: EASING })
}

/** Animates an element that has just moved, from its old to its new position. `x` and `y` are the distance in pixels
 * from the new to the old position. */
export function moveFrom(element: HTMLElement, x: number, y: number): void {
  if (Math.abs(x) < 0.5 && Math.abs(y) < 0.5) return
  element.animate([{ transform: `translate(${x}px, ${y}px)` }, { transform: 'none' }], {
    duration: MOVE_DURATION_MS,
    easing: EASING,
  })
}

export const prefersReducedMotion = (): boolean => matchMedia('(prefers-reduced-motion: reduce)').matches

const items = (list: HTMLElement) =>
  [...list.querySelectorAll<HTMLElement>(MOTION_SELECTOR)].filter((element) => element.dataset.motionId)

function measureItems(list: HTMLElement): Positions {
  const origin = list.getBoundingClientRect()
  return new Map(
    items(list).map((element) => {
      const { left, top } = element.getBoundingClientRect()
      const position = { left: left - origin.left, top: top - origin.top + list.scrollTop }
      return [element.dataset.motionId!, { element, position }]
    }),
  )
}

const itemSignature = (list: HTMLElement): string =>
  items(list)
    .map((element) => element.dataset.motionId)
    .join('|')
