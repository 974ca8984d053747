const MOTION_SELECTOR = '[data-motion-id]'
const MOVE_DURATION_MS = 220
const ENTER_DURATION_MS = 180
const EASING = 'cubic-bezier(0.2, 0.8, 0.2, 1)'
/** Classes that the list's owner sets while it scrolls or adds a page: nothing moves then. */
const SCROLLING_CLASS = 'is-scrolling'
const APPENDING_CLASS = 'is-appending'

type Places = Map<string, { element: HTMLElement; place: DOMRect }>

/** Lets the items of a list glide to their new places when its order or its members change. Items carry their
 * id in `data-motion-id`. */
export function bindListMotion(list: HTMLElement): () => void {
  let places = measureItems(list)
  let signature = itemSignature(list)
  const settle = () => {
    places = measureItems(list)
    signature = itemSignature(list)
  }
  let frame = requestAnimationFrame(settle)

  const follow = () => {
    const next = itemSignature(list)
    if (next === signature) return
    signature = next
    const before = places
    places = measureItems(list)
    const still = list.classList.contains(SCROLLING_CLASS) || list.classList.contains(APPENDING_CLASS)
    if (!still && !matchMedia('(prefers-reduced-motion: reduce)').matches) animate(before, places)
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

function animate(before: Places, now: Places): void {
  for (const [id, { element, place }] of now) {
    const old = before.get(id)?.place
    if (!old) {
      element.animate([{ opacity: 0.36 }, { opacity: 1 }], { duration: ENTER_DURATION_MS, easing: EASING })
      continue
    }
    const x = old.left - place.left
    const y = old.top - place.top
    if (Math.abs(x) < 0.5 && Math.abs(y) < 0.5) continue
    element.animate([{ transform: `translate(${x}px, ${y}px)` }, { transform: 'none' }], {
      duration: MOVE_DURATION_MS,
      easing: EASING,
    })
  }
}

const items = (list: HTMLElement) =>
  [...list.querySelectorAll<HTMLElement>(MOTION_SELECTOR)].filter((element) => element.dataset.motionId)

const measureItems = (list: HTMLElement): Places =>
  new Map(
    items(list).map((element) => [
      element.dataset.motionId!,
      { element, place: element.getBoundingClientRect() },
    ]),
  )

const itemSignature = (list: HTMLElement): string =>
  items(list)
    .map((element) => element.dataset.motionId)
    .join('|')
