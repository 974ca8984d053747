import ArrowDownToLine from 'lucide-solid/icons/arrow-down-to-line'
import {
  type Accessor,
  batch,
  createEffect,
  createMemo,
  createSignal,
  type JSX,
  on,
  onCleanup,
  onMount,
  Show,
} from 'solid-js'
import { refreshWhileVisible } from '../lib/visibility.ts'
import { t } from '../text/t.ts'
import { ForRecords } from '../ui/for-records.tsx'
import { rovingFocus } from '../ui/roving-focus.ts'
import { createLazyRows, type LazyRows } from './lazy-rows.ts'
import { divideIntoBlocks, type MessageBlock } from './message-blocks.ts'
import { noticeToday } from './message-time.tsx'
import { NearView } from './near-view.ts'
import { createScrollPosition } from './scroll-position.ts'
import './message-list.css'

interface ListedMessage {
  id: string
  body: string
}

interface MessageListProps<Message extends ListedMessage> {
  /** Each conversation is shown again where its reader left it. Empty for none. */
  conversationId: string
  /** The oldest first. */
  messages: readonly Message[]
  loadingOlder: boolean
  hasOlder: boolean
  loadingOlderText: string
  onLoadOlder: () => void
  /** A message keeps its elements while it changes. */
  children: (message: Accessor<Message>) => JSX.Element
  /** Below the last message. */
  end?: JSX.Element
  /** Over the foot of the view, which is left free for it: it comes and goes, and moves nothing. */
  foot?: JSX.Element
  ref?: (list: MessageListControls) => void
}

export interface MessageListControls {
  scrollToEnd: () => void
  /** The conversation is shown at its end the next time. */
  forgetPlace: (conversationId: string) => void
}

/** As near to the top as this, earlier messages are asked for. */
const TOP_PX = 32

/** The messages of a conversation. It stays where the reader is, follows the end when the reader is there, and draws
 * only what the reader comes near to. */
export function MessageList<Message extends ListedMessage>(props: MessageListProps<Message>) {
  let scroller!: HTMLElement
  let column!: HTMLDivElement
  let list!: HTMLDivElement
  const ids = createMemo(() => props.messages.map(({ id }) => id), [], { equals: areSame })
  const blocks = createMemo<MessageBlock<Message>[]>((before) => divideIntoBlocks(props.messages, before), [])
  const rows = createLazyRows(
    () => scroller,
    () => list,
  )
  const position = createScrollPosition(
    () => scroller,
    rows,
    () => props.conversationId,
  )

  function askForOlder(): void {
    if (props.hasOlder && !props.loadingOlder) props.onLoadOlder()
  }
  function onScroll(): void {
    position.read()
    rows.fill()
    if (scroller.scrollTop <= TOP_PX) askForOlder()
  }

  let askedFor: readonly string[] | undefined
  function settle(): void {
    position.restore()
    // Nobody can scroll to the top of what fits into the view. Asked once for each list: a load may fail.
    if (scroller.scrollHeight > scroller.clientHeight || askedFor === ids()) return
    if (props.hasOlder && !props.loadingOlder) askedFor = ids()
    askForOlder()
  }

  // Inside the effect no row that it fills would be drawn yet.
  createEffect(
    on([() => props.conversationId, ids, () => props.hasOlder, () => props.loadingOlder], () =>
      queueMicrotask(settle),
    ),
  )
  createEffect(on(() => props.messages, position.follow, { defer: true }))
  refreshWhileVisible(noticeToday)
  onMount(() => {
    // Images arrive, details open, the window changes.
    rovingFocus(scroller)
    const sizes = new ResizeObserver(position.adjust)
    sizes.observe(scroller)
    sizes.observe(column)
    onCleanup(() => sizes.disconnect())
  })
  props.ref?.({ scrollToEnd: position.goToEnd, forgetPlace: position.forget })

  return (
    <div class="message-list">
      <section
        ref={scroller}
        class="message-scroller"
        aria-label={t('conversationMessages')}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it
        tabindex="0"
        on:scroll={onScroll}
      >
        <div ref={column} class="message-column">
          <Show when={props.hasOlder || props.loadingOlder}>
            <p class="older-messages" role="status">
              {props.loadingOlder ? props.loadingOlderText : ''}
            </p>
          </Show>
          <div
            ref={list}
            on:click={({ target }) => {
              if ((target as Element).closest('[aria-expanded]')) position.stay()
            }}
          >
            <ForRecords each={blocks()}>
              {(block) => (
                <div class="message-block">
                  <ForRecords each={block().messages}>
                    {(message) => (
                      <MessageRow message={message} rows={rows}>
                        {props.children}
                      </MessageRow>
                    )}
                  </ForRecords>
                </div>
              )}
            </ForRecords>
          </div>
          {props.end}
        </div>
      </section>
      <div class="message-foot">{props.foot}</div>
      <Show when={position.isAway()}>
        <button
          type="button"
          class="icon-button to-end"
          title={t('scrollToBottom')}
          aria-label={t('scrollToBottom')}
          onClick={() => {
            position.goToEnd()
            scroller.focus({ preventScroll: true })
          }}
        >
          <ArrowDownToLine size={16} />
        </button>
      </Show>
    </div>
  )
}

interface MessageRowProps<Message> {
  message: Accessor<Message | undefined>
  rows: LazyRows
  children: (message: Accessor<Message>) => JSX.Element
}

function MessageRow<Message extends ListedMessage>(props: MessageRowProps<Message>) {
  const [isDrawn, setDrawn] = createSignal(false)
  const [isFilled, setFilled] = createSignal(false)
  // A message that has just gone is asked for once more before its row goes.
  const message = createMemo((last: Message) => props.message() ?? last, props.message()!)
  const element = (
    <div
      class="message-row"
      classList={{ far: isDrawn() && !isFilled() }}
      style={{ height: isFilled() ? undefined : `${likelyHeight(message().body)}px` }}
    >
      <Show when={isDrawn()}>
        <NearView.Provider value={isFilled}>{props.children(message)}</NearView.Provider>
      </Show>
    </div>
  ) as HTMLDivElement
  const draw = () => void setDrawn(true)
  const fill = () =>
    batch(() => {
      draw()
      setFilled(true)
    })
  const row = { id: message().id, element, isFilled, fill, draw }
  props.rows.add(row)
  onCleanup(() => props.rows.remove(row))
  return element
}

/** Good enough for the scroll bar. */
function likelyHeight(body: string): number {
  const lines = body.split('\n').reduce((sum, line) => sum + 1 + line.length / 100, 0)
  return Math.round(50 + lines * 18)
}

const areSame = (one: readonly string[], other: readonly string[]): boolean =>
  one.length === other.length && one.every((id, index) => id === other[index])
