import { createSignal, onCleanup } from 'solid-js'
import type { LazyRows } from './lazy-rows.ts'

/** As near to the end as this counts as being there. */
const END_PX = 48
/** A wheel or a key moves the view over many frames. Without a new one for so long it has come to rest. */
const REST_MS = 150

/** Where somebody reads a conversation: at its end, following what comes, or at a message. */
interface Place {
  atEnd: boolean
  messageId: string
  /** How far below the upper edge of the view that message begins. */
  offset: number
}

/** Keeps the reader of a list where they are while it changes, and brings them back to that place when the same
 * conversation is shown again. */
export function createReadingPlace(
  scroller: () => HTMLElement,
  rows: LazyRows,
  conversationId: () => string,
) {
  const places = new Map<string, Place>()
  const [isAway, setAway] = createSignal(false)
  const place = () => places.get(conversationId()) ?? { atEnd: true, messageId: '', offset: 0 }
  const toEnd = () => {
    const { scrollHeight, scrollTop, clientHeight } = scroller()
    return scrollHeight - scrollTop - clientHeight
  }
  const isNearEnd = () => toEnd() <= END_PX

  // The conversation whose reader moves up just now: to follow the end would bring them back before they have left it.
  let moving: string | undefined
  let rest: ReturnType<typeof setTimeout> | undefined
  onCleanup(() => clearTimeout(rest))
  function letMove(): void {
    moving = conversationId()
    clearTimeout(rest)
    rest = setTimeout(() => {
      moving = undefined
      follow()
    }, REST_MS)
  }

  let lastTop = 0
  function read(): void {
    const { scrollTop } = scroller()
    const row = rows.first()
    if (!row) return
    // Content that has become shorter also moves the view up, but leaves it at the end.
    if (scrollTop < lastTop && toEnd() >= 1) letMove()
    places.set(conversationId(), {
      // Content that has just grown takes the end away; only who scrolls up leaves it.
      atEnd: isNearEnd() || (place().atEnd && scrollTop >= lastTop),
      messageId: row.id,
      offset: row.element.offsetTop - scrollTop,
    })
    lastTop = scrollTop
    setAway(!place().atEnd)
  }

  function scrollTo(top: number): void {
    // Also a scroll that leads nowhere would end the one that the reader's wheel has begun.
    if (scroller().scrollTop !== top) scroller().scrollTop = top
    lastTop = scroller().scrollTop
    setAway(!isNearEnd())
  }

  function follow(): void {
    if (place().atEnd && moving !== conversationId())
      scrollTo(scroller().scrollHeight - scroller().clientHeight)
  }

  /** After messages came or went. Rows turn out higher or lower than thought when they are filled, which moves the
   * others. */
  function restore(): void {
    do {
      const { atEnd, messageId, offset } = place()
      const row = rows.elementOf(messageId)
      if (atEnd) follow()
      else if (row) scrollTo(row.offsetTop - offset)
    } while (rows.fill())
  }

  /** After something has become higher or lower. Above the view the browser itself makes up for it. */
  const adjust = (): void => (place().atEnd ? follow() : read())

  function goToEnd(): void {
    places.delete(conversationId())
    moving = undefined
    restore()
  }

  return { isAway, read, follow, adjust, restore, goToEnd }
}
