import type { WikiAssetResult } from '@quillmere/domain/wiki-records'
import { createEffect, createSignal, onCleanup, Show, untrack } from 'solid-js'
import { FILE_IMAGE } from '../../conversation/markdown.ts'
import { MarkdownMessage } from '../../conversation/markdown-message.tsx'
import { t } from '../../text/t.ts'
import { drawnPicture } from './drawn-picture.ts'
import frameScript from './frame.ts?worker&url'
import { findHeading } from './heading.ts'
import { limitedReads } from './limited-reads.ts'
import {
  type AssetMessage,
  type FrameDocument,
  type FrameMessage,
  frameDocumentId,
  frameMessageSource,
  type ReadingPlace,
  SIGN_OF_LIFE_MS,
} from './messages.ts'
import { resolveWikiReference } from './reference.ts'

export interface WikiDocumentSource {
  filePath: string
  content: string
  projectId?: string
  /** Reads a file that it shares with others; the built-in rules have none. */
  readAsset?: (path: string) => Promise<WikiAssetResult>
}

interface WikiDocumentProps {
  source: WikiDocumentSource
  title: string
  /** Gets the wiki path of a link that the user follows. */
  onNavigate: (path: string) => void
}

const isHtml = (filePath: string) => /\.html?$/i.test(filePath.trim())

/** Where the user is in the document on screen, or will be in the one that a link leads to. */
let reading: { at: string; place: ReadingPlace } | undefined

const locationOf = ({ projectId, filePath }: WikiDocumentSource) => `${projectId}:${filePath}`

/** Every other document begins at its top. */
function placeIn(source: WikiDocumentSource): ReadingPlace | undefined {
  if (reading?.at !== locationOf(source)) reading = undefined
  return reading?.place
}

export function WikiDocument(props: WikiDocumentProps) {
  return (
    <Show
      when={props.source.readAsset && isHtml(props.source.filePath)}
      fallback={<WikiMarkdownDocument {...props} />}
    >
      <WikiHtmlDocument {...props} />
    </Show>
  )
}

function follow({ source, onNavigate }: WikiDocumentProps, href: string): void {
  const filePath = resolveWikiReference(source.filePath, href)
  if (!filePath || filePath === source.filePath) return
  const hash = hashOf(href)
  reading = hash ? { at: locationOf({ ...source, filePath }), place: { hash } } : undefined
  onNavigate(filePath)
}

const hashOf = (href: string) => /#.+/s.exec(href)?.[0]

function WikiMarkdownDocument(props: WikiDocumentProps) {
  let text!: HTMLDivElement
  const showPart = (hash: string) =>
    findHeading(text.querySelectorAll('h1, h2, h3, h4, h5, h6'), hash)?.scrollIntoView()
  createEffect(() => {
    const { source } = props
    const place = placeIn(source)
    text.scrollTop = place && 'top' in place ? place.top : 0
    if (place && 'hash' in place) showPart(place.hash)
    void showImages(text, source, () => props.source === source)
  })
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: a link is clicked by the keyboard too
    // biome-ignore lint/a11y/noStaticElementInteractions: only its links are followed
    <div
      ref={text}
      class="wiki-markdown selectable"
      on:scrollend={() => {
        reading = { at: locationOf(props.source), place: { element: 0, top: text.scrollTop } }
      }}
      onClick={(event) => {
        const href = event.target.closest('a')?.getAttribute('href')
        if (!href) return
        const hash = hashOf(href)
        if (hash && resolveWikiReference(props.source.filePath, href) === props.source.filePath)
          showPart(hash)
        else follow(props, href)
      }}
    >
      <MarkdownMessage content={props.source.content} />
    </div>
  )
}

/** The page itself has no files of the wiki to show. What was shown before may have changed. */
async function showImages(
  text: HTMLElement,
  { filePath, readAsset }: WikiDocumentSource,
  isOnScreen: () => boolean,
): Promise<void> {
  for (const place of text.querySelectorAll<HTMLElement>(`.${FILE_IMAGE}`)) {
    const file = place.dataset.file ?? ''
    const path = resolveWikiReference(filePath, file)
    if (!path || !readAsset) continue
    const { ok, mimeType, contentBase64 } = await readAsset(path)
    const read = `data:${mimeType};base64,${contentBase64}`
    const isDrawing = mimeType === 'image/svg+xml'
    const url = ok && isDrawing ? await drawnPicture(read) : read
    if (!ok || !url) continue
    const image = new Image()
    image.className = FILE_IMAGE
    image.dataset.file = file
    image.alt = place instanceof HTMLImageElement ? place.alt : (place.textContent ?? '')
    image.src = url
    if (isDrawing) image.srcset = `${url} ${devicePixelRatio}x`
    // Else the text would jump while it gets its size.
    await image.decode().catch(() => {})
    if (!isOnScreen()) return
    place.replaceWith(image)
  }
}

/** Each document gets a frame of its own. */
function WikiHtmlDocument(props: WikiDocumentProps) {
  return (
    <Show when={props.source} keyed>
      {(source) => <WikiFrame source={source} title={props.title} onNavigate={props.onNavigate} />}
    </Show>
  )
}

const MOST_SILENT_TURNS = 5
/** In one turn. Documents with thousands of pictures ask for each of them. */
const MOST_MESSAGES = 10_000
const MOST_READING_MS = 300

/** A page with its own scripts, in a frame that reaches nothing else. It is made there too: this page only hands out
 * what the document refers to. */
function WikiFrame(props: WikiDocumentProps) {
  const source = untrack(() => props.source)
  const { content, filePath: documentPath } = source
  const page = framePage({ documentPath, content, place: placeIn(source) })
  let frame!: HTMLIFrameElement
  const [isShown, setShown] = createSignal(false)
  const [error, setError] = createSignal('')
  const readAsset = limitedReads(source.readAsset!)

  // A script without an end uses up the machine. Counted in turns, since the computer may sleep meanwhile.
  let silentTurns = 0
  let messages = 0
  let readingMs = 0
  const watch = setInterval(() => {
    messages = 0
    readingMs = 0
    if (++silentTurns > MOST_SILENT_TURNS) setError(t('wikiFileUnavailable'))
  }, SIGN_OF_LIFE_MS)
  onCleanup(() => clearInterval(watch))

  /** What a message holds is only unpacked when somebody looks, and that can take long. */
  function read(event: MessageEvent<FrameMessage | undefined>): FrameMessage | undefined {
    const start = performance.now()
    const message = event.data
    readingMs += performance.now() - start
    if (++messages > MOST_MESSAGES || readingMs > MOST_READING_MS) setError(t('wikiFileUnavailable'))
    return error() || message?.source !== frameMessageSource ? undefined : message
  }

  async function receive(event: MessageEvent<FrameMessage | undefined>): Promise<void> {
    const message = !error() && event.source === frame.contentWindow && read(event)
    if (!message) return
    if (message.type === 'alive') silentTurns = 0
    else if (message.type === 'shown') setShown(true)
    else if (message.type === 'failed') setError(message.error || t('wikiFileUnavailable'))
    else if (message.type === 'navigate') follow(props, String(message.href))
    else if (message.type === 'scrolled') {
      const place = { element: Number(message.element), top: Number(message.top) }
      reading = { at: locationOf(source), place }
    } else if (message.type === 'read') {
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
      <Show when={error() || !isShown()}>
        <p class="wiki-reader-state message" classList={{ error: Boolean(error()) }} role="status">
          {error() || t('loading')}
        </p>
      </Show>
      <Show when={!error()}>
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
      </Show>
    </>
  )
}

function framePage(source: FrameDocument): string {
  const json = JSON.stringify(source).replaceAll('<', '\\u003c')
  return `<!doctype html><script id="${frameDocumentId}" type="application/json">${json}</script><script src="${frameScript}"></script>`
}
