import { createEffect } from 'solid-js'
import { FILE_IMAGE, FILE_LINK } from '../../conversation/markdown.ts'
import { MarkdownMessage } from '../../conversation/markdown-message.tsx'
import { type MessageFiles, MessageFilesContext } from '../../conversation/message-files.ts'
import { asMarkdown, isPlainText } from './as-markdown.ts'
import { findHeading } from './heading.ts'
import type { ScrollPosition } from './messages.ts'
import { rasterizeSvg } from './rasterize-svg.ts'
import { resolveWikiReference } from './reference.ts'
import {
  followLink,
  hashOf,
  rememberScrollPosition,
  scrollPositionOf,
  type WikiDocumentProps,
  type WikiDocumentSource,
} from './source.ts'

/** Turns off how `MarkdownMessage` handles images and links to files. This component loads images itself, because an
 * image can change while the text stays the same. It also handles links itself, because they can lead to a heading. */
const ownFiles: MessageFiles = { readImage: async () => undefined, open: () => {} }

export function WikiMarkdownDocument(props: WikiDocumentProps) {
  let text!: HTMLDivElement
  /** The scroll position to restore. Images change the height of the text, so the position is applied again when all
   * have been loaded. Undefined once that is done or the user has scrolled. */
  let target: ScrollPosition | undefined
  function showPart(hash: string): void {
    const heading = findHeading(text.querySelectorAll<HTMLElement>('h1, h2, h3, h4, h5, h6'), hash)
    for (let part = heading?.closest('details'); part; part = part.parentElement?.closest('details'))
      part.open = true
    heading?.scrollIntoView()
  }
  function goToTarget(): void {
    if (target && 'hash' in target) showPart(target.hash)
    else if (target) text.scrollTop = target.top
  }
  function rememberTop(): void {
    if (!target) rememberScrollPosition(props.source, { element: 0, top: text.scrollTop })
  }
  const forgetTarget = () => {
    target = undefined
  }
  createEffect(() => {
    const { source } = props
    target = scrollPositionOf(source) ?? { element: 0, top: 0 }
    goToTarget()
    props.onShown(text)
    const isOnScreen = () => props.source === source
    void showImages(text, source, isOnScreen).then(() => {
      if (!isOnScreen()) return
      goToTarget()
      forgetTarget()
    })
  })
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: pressing Enter on a link also sends a click
    // biome-ignore lint/a11y/noStaticElementInteractions: only clicks on the links inside it are handled
    <div
      ref={text}
      class="wiki-markdown selectable"
      classList={{ 'plain-text': isPlainText(props.source.filePath) }}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard can scroll it only if it has the focus
      tabindex="0"
      on:scrollend={rememberTop}
      on:wheel={forgetTarget}
      on:keydown={forgetTarget}
      on:pointerdown={forgetTarget}
      onClick={(event) => {
        // Only links to files are handled here. The browser opens all others.
        const href = event.target.closest<HTMLElement>(`.${FILE_LINK}`)?.dataset.file
        if (!href) return
        const hash = hashOf(href)
        if (hash && resolveWikiReference(props.source.filePath, href) === props.source.filePath)
          showPart(hash)
        else {
          rememberTop()
          followLink(props, href)
        }
      }}
    >
      <MessageFilesContext.Provider value={() => ownFiles}>
        <MarkdownMessage content={asMarkdown(props.source)} isDocument />
      </MessageFilesContext.Provider>
    </div>
  )
}

/** Loads the images of a document and adds them to the text. The page cannot load files of the wiki by their address.
 * Images that are shown already are loaded again, because they may have changed. */
async function showImages(
  text: HTMLElement,
  { filePath, readAsset }: WikiDocumentSource,
  isOnScreen: () => boolean,
): Promise<void> {
  for (const anchor of text.querySelectorAll<HTMLElement>(`.${FILE_IMAGE}`)) {
    const file = anchor.dataset.file ?? ''
    const path = resolveWikiReference(filePath, file)
    if (!path || !readAsset) continue
    const { ok, mimeType, contentBase64 } = await readAsset(path)
    const read = `data:${mimeType};base64,${contentBase64}`
    const isDrawing = mimeType === 'image/svg+xml'
    const url = ok && isDrawing ? await rasterizeSvg(read) : read
    if (!ok || !url) continue
    const image = new Image()
    image.className = FILE_IMAGE
    image.dataset.file = file
    image.alt = anchor instanceof HTMLImageElement ? anchor.alt : (anchor.textContent ?? '')
    image.src = url
    if (isDrawing) image.srcset = `${url} ${devicePixelRatio}x`
    // Wait until the image has been decoded and its size is known. Otherwise the text would jump when the image
    // appears.
    await image.decode().catch(() => {})
    if (!isOnScreen()) return
    anchor.replaceWith(image)
  }
}
