import { type Accessor, createSignal, onCleanup, onMount } from 'solid-js'

export type Placement = 'up' | 'down'

interface FloatingPopoverInput {
  /** Position of the trigger in the window. */
  anchor: { top: number; bottom: number; left: number }
  viewportWidth: number
  viewportHeight: number
  /** Height of the whole content, including what is scrolled out of view. */
  popoverHeight: number
  preferredPlacement: Placement
  preferredWidth: number
}

interface FloatingPopoverLayout {
  placement: Placement
  top: number
  left: number
  width: number
  maxHeight: number
}

/** Pixels between the popover and the edges of the window, and between the popover and its trigger. */
const EDGE = 8
const GAP = 6

export const clamp = (value: number, min: number, max: number): number => Math.min(Math.max(value, min), max)

/** Places the popover next to its trigger and inside the window: on the preferred side if the content fits there,
 * otherwise on the side with more room. */
function calculateFloatingPopoverLayout(input: FloatingPopoverInput): FloatingPopoverLayout {
  const { anchor, viewportWidth, viewportHeight, popoverHeight, preferredPlacement } = input
  const inside = Math.max(0, viewportHeight - 2 * EDGE)
  const room = {
    up: clamp(anchor.top - GAP - EDGE, 0, inside),
    down: clamp(viewportHeight - anchor.bottom - GAP - EDGE, 0, inside),
  }
  const other = preferredPlacement === 'up' ? 'down' : 'up'
  const fits = popoverHeight <= room[preferredPlacement] || room[preferredPlacement] >= room[other]
  const placement = fits ? preferredPlacement : other
  const maxHeight = room[placement]
  const height = Math.min(popoverHeight, maxHeight)
  const width = Math.min(input.preferredWidth, viewportWidth - 2 * EDGE)
  return {
    placement,
    top: clamp(
      placement === 'up' ? anchor.top - GAP - height : anchor.bottom + GAP,
      EDGE,
      viewportHeight - EDGE - height,
    ),
    left: clamp(anchor.left, EDGE, viewportWidth - EDGE - width),
    width,
    maxHeight,
  }
}

interface FloatingOptions {
  anchor: HTMLElement
  popover: () => HTMLElement
  preferredPlacement: () => Placement
  preferredWidth: (viewportWidth: number) => number
  /** Aligns the popover with the end of the trigger instead of its start. */
  align?: 'end'
}

/** Keeps a popover next to its trigger while the owner exists, whatever moves on the page. The layout is `undefined`
 * until the first measurement. */
export function createFloatingLayout(options: FloatingOptions): Accessor<FloatingPopoverLayout | undefined> {
  const [layout, setLayout] = createSignal<FloatingPopoverLayout>()
  const measure = () => {
    const popover = options.popover()
    // Measure the content instead of the box: the height of the box depends on the limit that is set here.
    const borders = popover.offsetHeight - popover.clientHeight
    const { top, bottom, left, right } = options.anchor.getBoundingClientRect()
    const preferredWidth = options.preferredWidth(innerWidth)
    setLayout(
      calculateFloatingPopoverLayout({
        anchor: { top, bottom, left: options.align === 'end' ? right - preferredWidth : left },
        viewportWidth: innerWidth,
        viewportHeight: innerHeight,
        popoverHeight: popover.scrollHeight + borders,
        preferredPlacement: options.preferredPlacement(),
        preferredWidth,
      }),
    )
  }
  let frame = 0
  /** Measures in every frame, since no event reports that the trigger has moved, such as when a list is rendered
   * again. */
  const follow = () => {
    measure()
    frame = requestAnimationFrame(follow)
  }
  onMount(follow)
  onCleanup(() => cancelAnimationFrame(frame))
  return layout
}
