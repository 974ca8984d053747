import { createEffect } from 'solid-js'
import { FILE_IMAGE } from '../../conversation/markdown.ts'
import { MarkdownMessage } from '../../conversation/markdown-message.tsx'
import { drawnPicture } from './drawn-picture.ts'
import { findHeading } from './heading.ts'
import { resolveWikiReference } from './reference.ts'
import {
  followLink,
  hashOf,
  placeIn,
  rememberPlace,
  type WikiDocumentProps,
  type WikiDocumentSource,
} from './source.ts'

export function WikiMarkdownDocument(props: WikiDocumentProps) {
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
        rememberPlace(props.source, { element: 0, top: text.scrollTop })
      }}
      onClick={(event) => {
        const href = event.target.closest('a')?.getAttribute('href')
        if (!href) return
        const hash = hashOf(href)
        if (hash && resolveWikiReference(props.source.filePath, href) === props.source.filePath)
          showPart(hash)
        else followLink(props, href)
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
