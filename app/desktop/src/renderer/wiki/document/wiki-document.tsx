import { createTickets } from '@quillmere/domain/order'
import { createEffect, createSignal, on, onCleanup, Show } from 'solid-js'
import { FILE_IMAGE } from '../../conversation/markdown.ts'
import { MarkdownMessage } from '../../conversation/markdown-message.tsx'
import { messageOf } from '../../lib/log.ts'
import { t } from '../../text/t.ts'
import { readCachedWikiDocumentAsset, type WikiAssetRequest } from './asset-cache.ts'
import { buildWikiHtmlDocument, navigateMessageSource } from './html-document.ts'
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
    // The next document may have taken over the text.
    if (!ok || !place.isConnected) continue
    const image = new Image()
    image.alt = place.textContent ?? ''
    image.src = `data:${mimeType};base64,${contentBase64}`
    place.replaceWith(image)
  }
}

/** A page with its own scripts, in a frame that reaches nothing else. */
function WikiHtmlDocument(props: WikiDocumentProps) {
  let frame: HTMLIFrameElement | undefined
  const [page, setPage] = createSignal('')
  const [error, setError] = createSignal('')
  const builds = createTickets()

  createEffect(
    on(
      () => props.source,
      async ({ content, filePath, context }) => {
        const isNewest = builds.take()
        setPage('')
        setError('')
        try {
          const built = await buildWikiHtmlDocument({
            content,
            documentPath: filePath,
            readAsset: (path) => readCachedWikiDocumentAsset({ ...context!, filePath: path }),
          })
          if (isNewest()) setPage(built)
        } catch (reason) {
          if (isNewest()) setError(messageOf(reason) || t('wikiFileUnavailable'))
        }
      },
    ),
  )

  const receive = ({ source, data }: MessageEvent) => {
    if (!frame || source !== frame.contentWindow) return
    if (data?.source === navigateMessageSource && data.type === 'navigate' && typeof data.href === 'string')
      follow(props, data.href)
  }
  addEventListener('message', receive)
  onCleanup(() => removeEventListener('message', receive))

  return (
    <Show
      when={page()}
      fallback={
        <p class="wiki-reader-state message" classList={{ error: Boolean(error()) }} role="status">
          {error() || t('loading')}
        </p>
      }
    >
      {(text) => (
        <iframe
          ref={frame}
          class="wiki-frame"
          sandbox="allow-scripts"
          referrerpolicy="no-referrer"
          title={props.title}
          srcdoc={text()}
        />
      )}
    </Show>
  )
}
