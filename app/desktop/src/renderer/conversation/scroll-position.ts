import { createEffect, createSignal, on } from 'solid-js'
import { createUpwardMove } from '../ui/upward-move.ts'
import { type LazyRows, topOf } from './lazy-rows.ts'

/** Maximum distance from the end, in pixels, that still counts as the end. */
const END_PX = 48

/** Where the user reads a conversation: at its end, where new messages are followed, or at a certain message. */
interface ScrollPosition {
  atEnd: boolean
  messageId: string
  /** Distance of the message's top from the top of the view, in pixels. */
  offset: number
}

/** By conversation ID. Kept while another screen is shown. */
const positions = new Map<string, ScrollPosition>()

/**
 * Keeps the scroll position of a list while its content changes, and restores it when the same conversation is shown
 * again.
 */
export function createScrollPosition(
  scroller: () => HTMLElement,
  rows: LazyRows,
  conversationId: () => string,
) {
  const [isAway, setAway] = createSignal(false)
  const position = () => positions.get(conversationId()) ?? { atEnd: true, messageId: '', offset: 0 }
  const toEnd = () => {
    const { scrollHeight, scrollTop, clientHeight } = scroller()
    return scrollHeight - scrollTop - clientHeight
  }
  const isNearEnd = () => toEnd() <= END_PX

  // Follow the end again only if content was added below: a user who scrolled up by a line wants to stay there.
  const upwardMove = createUpwardMove(() => scroller().scrollHeight > shownHeight && follow())
  let shownHeight = 0
  // End an upward scroll when another conversation opens, so that it is shown at its own position at once.
  createEffect(on(conversationId, upwardMove.end, { defer: true }))

  let lastTop = 0
  function read(): void {
    const { scrollTop } = scroller()
    const row = rows.first()
    if (!row) return
    // Shrinking content also moves the view up, but keeps it at the end.
    if (scrollTop < lastTop && toEnd() >= 1) upwardMove.goOn()
    positions.set(conversationId(), {
      // Growing content moves the end away from the view. Only a user who scrolls up leaves the end.
      atEnd: isNearEnd() || (position().atEnd && scrollTop >= lastTop),
      messageId: row.id,
      offset: topOf(row.element) - scrollTop,
    })
    lastTop = scrollTop
    setAway(!position().atEnd)
  }

  function scrollTo(top: number): void {
    // Setting `scrollTop` stops the user's wheel scroll, even if the value stays the same.
    if (scroller().scrollTop !== top) scroller().scrollTop = top
    lastTop = scroller().scrollTop
    shownHeight = scroller().scrollHeight
    setAway(!isNearEnd())
  }

  function follow(): void {
    if (position().atEnd && !upwardMove.isGoingOn())
      scrollTo(scroller().scrollHeight - scroller().clientHeight)
  }

  /**
   * Restores the position after messages were added or removed. Filled rows are higher or lower than estimated and move
   * the others, so this repeats until no row is left to fill.
   */
  function restore(): void {
    do {
      const { atEnd, messageId, offset } = position()
      const row = rows.elementOf(messageId)
      if (atEnd) follow()
      else if (row) scrollTo(topOf(row) - offset)
    } while (rows.fill())
  }

  /** Called after content has changed its height. Above the view, the browser itself corrects the position. */
  const adjust = (): void => (position().atEnd ? follow() : read())

  /** Stops following the end, because the user opens something to read it now, not what arrives below. */
  function stay(): void {
    read()
    positions.set(conversationId(), { ...position(), atEnd: false })
  }

  function goToEnd(): void {
    positions.delete(conversationId())
    upwardMove.end()
    restore()
  }

  const forget = (id: string) => void positions.delete(id)

  return { isAway, read, follow, adjust, restore, stay, goToEnd, forget }
}
