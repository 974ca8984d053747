import { createEffect, createSignal, onCleanup, Show, untrack } from 'solid-js'
import { FILE_IMAGE } from '../../conversation/markdown.ts'
import { MarkdownMessage } from '../../conversation/markdown-message.tsx'
import { t } from '../../text/t.ts'
import { readCachedWikiDocumentAsset, type WikiAssetRequest } from './asset-cache.ts'
import { drawnPicture } from './drawn-picture.ts'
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
import { resolveWikiReference } from './reference.ts'

export interface WikiDocumentSource {
  filePath: string
  content: string
  /** Where its resources lie; the built-in rules have none. */
  context?: Omit<WikiAssetRequest, 'filePath'>
}

interface WikiDocumentProps {
  source: WikiDocumentSource
  title: string
  /** Gets the wiki path of a link that the user follows. */
  onNavigate: (path: string) => void
}

const isHtml = (filePath: string) => /\.html?$/i.test(filePath.trim())

export function WikiDocument(props: WikiDocumentProps) {
  return (
    <Show
      when={props.source.context && isHtml(props.source.filePath)}
      fallback={<WikiMarkdownDocument {...props} />}
    >
      <WikiHtmlDocument {...props} />
    </Show>
  )
}

function follow({ source, onNavigate }: WikiDocumentProps, href: string): void {
  const path = resolveWikiReference(source.filePath, href)
  if (path && path !== source.filePath) onNavigate(path)
}

function WikiMarkdownDocument(props: WikiDocumentProps) {
  let text!: HTMLDivElement
  createEffect(() => {
    // The place belonged to the document before.
    text.scrollTop = 0
    void showImages(text, props.source)
  })
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: a link is clicked by the keyboard too
    // biome-ignore lint/a11y/noStaticElementInteractions: only its links are followed
    <div
      ref={text}
      class="wiki-markdown selectable"
      onClick={(event) => {
        const href = event.target.closest('a')?.getAttribute('href')
        if (href) follow(props, href)
      }}
    >
      <MarkdownMessage content={props.source.content} />
    </div>
  )
}

/** The page itself has no files of the wiki to show. */
async function showImages(text: HTMLElement, { filePath, context }: WikiDocumentSource): Promise<void> {
  for (const place of text.querySelectorAll<HTMLElement>(`.${FILE_IMAGE}`)) {
    const path = resolveWikiReference(filePath, place.dataset.file ?? '')
    if (!path || !context) continue
    const { ok, mimeType, contentBase64 } = await readCachedWikiDocumentAsset({ ...context, filePath: path })
    const read = `data:${mimeType};base64,${contentBase64}`
    const isDrawing = mimeType === 'image/svg+xml'
    const url = ok && isDrawing ? await drawnPicture(read) : read
    if (!ok || !url) continue
    const image = new Image()
    image.alt = place.textContent ?? ''
    image.src = url
    if (isDrawing) image.srcset = `${url} ${devicePixelRatio}x`
    // The next document may have taken over the text.
    if (place.isConnected) place.replaceWith(image)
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

/** A page with its own scripts, in a frame that reaches nothing else. It is made there too: this page only hands out
 * what the document refers to. */
function WikiFrame(props: WikiDocumentProps) {
  const { content, filePath, context } = untrack(() => props.source)
  let frame!: HTMLIFrameElement
  const [isShown, setShown] = createSignal(false)
  const [error, setError] = createSignal('')
  const readAsset = limitedReads((path) => readCachedWikiDocumentAsset({ ...context!, filePath: path }))

  // A script without an end uses up the machine. Counted in turns, since the computer may sleep meanwhile.
  let silentTurns = 0
  const watch = setInterval(() => {
    if (++silentTurns > MOST_SILENT_TURNS) setError(t('wikiFileUnavailable'))
  }, SIGN_OF_LIFE_MS)
  onCleanup(() => clearInterval(watch))

  async function receive({ source, data }: MessageEvent<FrameMessage | undefined>): Promise<void> {
    if (error() || source !== frame.contentWindow || data?.source !== frameMessageSource) return
    if (data.type === 'alive') silentTurns = 0
    else if (data.type === 'shown') setShown(true)
    else if (data.type === 'failed') setError(data.error || t('wikiFileUnavailable'))
    else if (data.type === 'navigate') follow(props, String(data.href))
    else if (data.type === 'read') {
      const path = String(data.path)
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
          referrerpolicy="no-referrer"
          title={props.title}
          srcdoc={framePage({ documentPath: filePath, content })}
        />
      </Show>
    </>
  )
}

function framePage(source: FrameDocument): string {
  const json = JSON.stringify(source).replaceAll('<', '\\u003c')
  return `<!doctype html><script id="${frameDocumentId}" type="application/json">${json}</script><script src="${frameScript}"></script>`
}
