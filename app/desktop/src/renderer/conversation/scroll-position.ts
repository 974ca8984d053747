import { createEffect, createSignal, on } from 'solid-js'
import { createUpwardMove } from '../ui/upward-move.ts'
import { type LazyRows, topOf } from './lazy-rows.ts'

/** As near to the end as this counts as being there. */
const END_PX = 48

/** Where somebody reads a conversation: at its end, following what comes, or at a message. */
interface ScrollPosition {
  atEnd: boolean
  messageId: string
  /** How far below the upper edge of the view that message begins. */
  offset: number
}

/** By conversation, also while another screen is shown. */
const positions = new Map<string, ScrollPosition>()

/** Keeps the reader of a list where they are while it changes, and brings them back to that place when the same
 * conversation is shown again. */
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

  // Who has moved up by a line, with nothing new below, wants to stay there.
  const upwardMove = createUpwardMove(() => scroller().scrollHeight > shownHeight && follow())
  let shownHeight = 0
  // Another conversation is shown at its own place at once.
  createEffect(on(conversationId, upwardMove.end, { defer: true }))

  let lastTop = 0
  function read(): void {
    const { scrollTop } = scroller()
    const row = rows.first()
    if (!row) return
    // Content that has become shorter also moves the view up, but leaves it at the end.
    if (scrollTop < lastTop && toEnd() >= 1) upwardMove.goOn()
    positions.set(conversationId(), {
      // Content that has just grown takes the end away; only who scrolls up leaves it.
      atEnd: isNearEnd() || (position().atEnd && scrollTop >= lastTop),
      messageId: row.id,
      offset: topOf(row.element) - scrollTop,
    })
    lastTop = scrollTop
    setAway(!position().atEnd)
  }

  function scrollTo(top: number): void {
    // Also a scroll that leads nowhere would end the one that the reader's wheel has begun.
    if (scroller().scrollTop !== top) scroller().scrollTop = top
    lastTop = scroller().scrollTop
    shownHeight = scroller().scrollHeight
    setAway(!isNearEnd())
  }

  function follow(): void {
    if (position().atEnd && !upwardMove.isGoingOn())
      scrollTo(scroller().scrollHeight - scroller().clientHeight)
  }

  /** After messages came or went. Rows turn out higher or lower than thought when they are filled, which moves the
   * others. */
  function restore(): void {
    do {
      const { atEnd, messageId, offset } = position()
      const row = rows.elementOf(messageId)
      if (atEnd) follow()
      else if (row) scrollTo(topOf(row) - offset)
    } while (rows.fill())
  }

  /** After something has become higher or lower. Above the view the browser itself makes up for it. */
  const adjust = (): void => (position().atEnd ? follow() : read())

  /** The reader opens something and looks at it now, not at what comes below. */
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
