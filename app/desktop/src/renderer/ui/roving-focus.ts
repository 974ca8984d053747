import { onCleanup } from 'solid-js'
import { tabStops } from './focus.ts'

/** All lists that use `rovingFocus`, each with the CSS selector of its records. The selector is empty for the messages
 * of a conversation, where Up and Down scroll the text. */
const lists = new Map<HTMLElement, string>()

/** Makes a list a single stop for the Tab key, however many controls it contains. Up and Down move the focus from
 * record to record, Left and Right between the controls of one record. */
export function rovingFocus(list: HTMLElement, records = ''): void {
  if (lists.set(list, records).size === 1) addEventListener('keydown', handleKey)
  onCleanup(() => {
    lists.delete(list)
    if (!lists.size) removeEventListener('keydown', handleKey)
  })
}

const listOf = (element: Element | undefined) => [...lists.keys()].find((list) => list.contains(element!))
const isInView = (element: HTMLElement, list: HTMLElement): boolean => {
  const { top, bottom } = list.getBoundingClientRect()
  const own = element.getBoundingClientRect()
  return own.bottom > top && own.top < bottom
}
const controlsOf = (record: HTMLElement) =>
  [record, ...tabStops(record)].filter(({ tabIndex }) => tabIndex >= 0)

/** Handles keys on the window, so that the handlers of single elements run first and can prevent this one. */
function handleKey(event: KeyboardEvent): void {
  const at = document.activeElement
  if (!at || event.defaultPrevented || event.ctrlKey || event.altKey || event.metaKey) return
  const list = listOf(at)
  const next =
    event.key === 'Tab'
      ? nextStop(at, list, event.shiftKey)
      : list && !event.shiftKey && nextInList(at, list, event.key)
  if (!next) return
  event.preventDefault()
  next.focus()
}

/** Returns the element to focus when the user presses Tab, or `undefined` if the browser focuses the right one. */
function nextStop(at: Element, list: HTMLElement | undefined, isBack: boolean): HTMLElement | undefined {
  const from = list ?? at
  const stops = tabStops(at.closest('[aria-modal=true]') ?? document.body).filter(
    (stop) => !list?.contains(stop),
  )
  const side = isBack ? Node.DOCUMENT_POSITION_PRECEDING : Node.DOCUMENT_POSITION_FOLLOWING
  const ahead = stops.filter((stop) => from.compareDocumentPosition(stop) & side)
  const next = isBack ? (ahead.at(-1) ?? stops.at(-1)) : (ahead[0] ?? stops[0])
  const nextList = listOf(next)
  if (!nextList) return list && next
  // Skip a list that is covered by another part of the page. Such a list is hidden, although text inside it can still
  // count as visible.
  const isCovered = !nextList.checkVisibility({ visibilityProperty: true })
  return isCovered ? nextStop(nextList, nextList, isBack) : entryOf(nextList)
}

/** Returns the control that gets the focus when Tab enters the list: the selected one, otherwise the first one in
 * view. */
function entryOf(list: HTMLElement): HTMLElement | undefined {
  if (list.tabIndex >= 0) return list
  const stops = tabStops(list)
  const chosen = stops.find((stop) => stop.matches('[aria-current=true], [aria-pressed=true]'))
  return chosen ?? stops.find((stop) => isInView(stop, list)) ?? stops[0]
}

function nextInList(at: Element, list: HTMLElement, key: string): HTMLElement | undefined {
  const step = { ArrowDown: 1, ArrowRight: 1, ArrowUp: -1, ArrowLeft: -1 }[key]
  if (!step || at.matches('input, select, textarea')) return
  const selector = lists.get(list)
  const record = selector ? at.closest<HTMLElement>(selector) : list
  if (!record) return
  if (key === 'ArrowRight' || key === 'ArrowLeft') {
    const controls = controlsOf(record)
    if (at === list) return controls.find((control) => control !== list && isInView(control, list))
    return controls[controls.indexOf(at as HTMLElement) + step]
  }
  if (!selector) return
  const records = [...list.querySelectorAll<HTMLElement>(selector)]
  const next = records[records.indexOf(record) + step]
  return next && controlsOf(next)[0]
}
