import { type Accessor, createSignal, onCleanup, onMount } from 'solid-js'

export type Placement = 'up' | 'down'

interface FloatingPopoverInput {
  /** Position of the control that opens the popover, relative to the window. */
  anchor: { top: number; bottom: number; left: number }
  viewportWidth: number
  viewportHeight: number
  /** Height of the popover's whole content, including what is scrolled out of view. */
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

/** Distances in pixels: `EDGE` between the popover and the window's edges, `GAP` between the popover and the control
 * that opens it. */
const EDGE = 8
const GAP = 6

export const clamp = (value: number, min: number, max: number): number => Math.min(Math.max(value, min), max)

/** Places a popover next to the control that opens it, and inside the window. Uses the preferred side (above or
 * below) if the content fits there, otherwise the side with more room. */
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
  /** Aligns the popover's right edge with the control's right edge. By default the left edges are aligned. */
  align?: 'end'
}

/** Keeps a popover next to the control that opens it, even if that control moves. Returns the popover's position,
 * which is `undefined` until the first measurement. */
export function createFloatingLayout(options: FloatingOptions): Accessor<FloatingPopoverLayout | undefined> {
  const [layout, setLayout] = createSignal<FloatingPopoverLayout>()
  const measure = () => {
    const popover = options.popover()
    // Measure the content and not the box, because the box's height depends on the maximum height that is
    // computed here.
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
  /** Measures again in every frame: no event reports that the control has moved, for example because a list above it
   * was rendered again. */
  const follow = () => {
    measure()
    frame = requestAnimationFrame(follow)
  }
  onMount(follow)
  onCleanup(() => cancelAnimationFrame(frame))
  return layout
}
