import { createSignal, onCleanup, Show, untrack } from 'solid-js'
import { t } from '../../text/t.ts'
import frameScript from './frame.ts?worker&url'
import { limitedReads } from './limited-reads.ts'
import {
  type AssetMessage,
  type FrameDocument,
  type FrameMessage,
  frameDocumentId,
  frameMessageSource,
  SIGN_OF_LIFE_MS,
} from './messages.ts'
import { followLink, placeIn, rememberPlace, type WikiDocumentProps } from './source.ts'

/** In turns, since the computer may sleep meanwhile. A minute, since it may be busy. */
const LONG_SILENCE = 5
const MOST_SILENCE = 30
/** A turn with more is full. Documents with thousands of pictures ask for each of them. */
const MANY_MESSAGES = 10_000
const LONG_READING_MS = 300
const MOST_FULL_TURNS = 3

/** A page with its own scripts, in a frame that reaches nothing else. It is made there too: this page only hands out
 * what the document refers to. */
export function WikiFrame(props: WikiDocumentProps) {
  const source = untrack(() => props.source)
  const { content, filePath: documentPath } = source
  const page = framePage({ documentPath, content, place: placeIn(source) })
  let frame!: HTMLIFrameElement
  const [isShown, setShown] = createSignal(false)
  const [silentTurns, setSilentTurns] = createSignal(0)
  const readAsset = limitedReads(source.readAsset!)

  // A script without an end uses up the machine.
  let fullTurns = 0
  let messages = 0
  let readingMs = 0
  const watch = setInterval(() => {
    fullTurns = messages > MANY_MESSAGES || readingMs > LONG_READING_MS ? fullTurns + 1 : 0
    messages = 0
    readingMs = 0
    if (setSilentTurns((turns) => turns + 1) > MOST_SILENCE || fullTurns === MOST_FULL_TURNS) props.onFail('')
  }, SIGN_OF_LIFE_MS)
  onCleanup(() => clearInterval(watch))

  /** What a message holds is only unpacked when somebody looks, and that can take long. */
  function read(event: MessageEvent<FrameMessage | undefined>): FrameMessage | undefined {
    const start = performance.now()
    const message = event.data
    readingMs += performance.now() - start
    messages++
    return message?.source === frameMessageSource ? message : undefined
  }

  async function receive(event: MessageEvent<FrameMessage | undefined>): Promise<void> {
    const message = event.source === frame.contentWindow && read(event)
    if (!message) return
    setSilentTurns(0)
    if (message.type === 'shown') setShown(true)
    else if (message.type === 'failed') props.onFail(message.error)
    else if (message.type === 'navigate') followLink(props, String(message.href))
    else if (message.type === 'scrolled')
      rememberPlace(source, { element: Number(message.element), top: Number(message.top) })
    else if (message.type === 'read') {
      const path = String(message.path)
      const asset = await readAsset(path)
      const answer: AssetMessage = { path, asset }
      frame.contentWindow?.postMessage(answer, '*')
    }
  }
  addEventListener('message', receive)
  onCleanup(() => removeEventListener('message', receive))

  return (
    <>
      <Show when={!isShown()}>
        <p class="wiki-reader-state message" role="status">
          {t('loading')}
        </p>
      </Show>
      <iframe
        ref={frame}
        class="wiki-frame"
        sandbox="allow-scripts"
        // It gets the keyboard by a press in it or by Tab, and not by a script.
        allow="focus-without-user-activation 'none'"
        referrerpolicy="no-referrer"
        title={props.title}
        srcdoc={page}
      />
      <Show when={silentTurns() > LONG_SILENCE}>
        <p class="wiki-busy message" role="status">
          {t('wikiFileBusy')}
          <button type="button" class="button" onClick={() => props.onFail('')}>
            {t('stop')}
          </button>
        </p>
      </Show>
    </>
  )
}

function framePage(source: FrameDocument): string {
  const json = JSON.stringify(source).replaceAll('<', '\\u003c')
  return `<!doctype html><script id="${frameDocumentId}" type="application/json">${json}</script><script src="${frameScript}"></script>`
}
