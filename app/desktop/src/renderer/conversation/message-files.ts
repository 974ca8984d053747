import { type Accessor, createContext, createEffect, untrack, useContext } from 'solid-js'
import { FILE_IMAGE, FILE_LINK, filePathOf } from './markdown.ts'
import { NearView } from './near-view.ts'

/** What can be done with the files that a text names, by the paths that it gives. */
export interface MessageFiles {
  /** Resolves to a data URL, or to nothing if the file is no image or cannot be read. */
  readImage: (path: string) => Promise<string | undefined>
  open: (path: string) => void
}

/** Provides the files for all texts below it. Without one, an image is its description and a file link does nothing. */
export const MessageFilesContext = createContext<Accessor<MessageFiles | undefined>>(() => undefined)

/** Shows the images of a text that are files, and opens the files that it links to. Returns a function that does so in new
 * elements, which are then compared with those on screen. */
export function connectFiles(text: HTMLElement, content: () => string): (part: ParentNode) => void {
  const files = useContext(MessageFilesContext)
  const isNear = useContext(NearView)
  /** Data URLs by address; empty while an image is read, and if it cannot be shown. */
  const images = new Map<string, string>()

  /** Completes what is new in the text: file links that work, and images that have been read. */
  function complete(part: ParentNode): void {
    for (const placeholder of part.querySelectorAll<HTMLElement>(`.${FILE_IMAGE}`)) {
      const { file = '' } = placeholder.dataset
      if (!placeholder.closest('a')) {
        const link = document.createElement('a')
        link.className = FILE_LINK
        link.dataset.file = file
        link.title = filePathOf(file)
        placeholder.replaceWith(link)
        link.append(placeholder)
      }
      const source = images.get(file)
      if (source && !placeholder.querySelector('img'))
        placeholder.replaceChildren(Object.assign(new Image(), { src: source, alt: placeholder.textContent }))
    }
    // The sanitiser takes "app.ts:12" for an unknown protocol. Without an address, no key reaches a link.
    for (const link of part.querySelectorAll<HTMLAnchorElement>(`.${FILE_LINK}`)) link.href = './'
  }

  async function read(file: string, { readImage }: MessageFiles): Promise<void> {
    images.set(file, '')
    const source = await readImage(filePathOf(file))
    if (!source) return
    // Until the image is decoded it has no size, and the text below would jump.
    const hasDecoded = await Object.assign(new Image(), { src: source })
      .decode()
      .then(
        () => true,
        () => false,
      )
    if (!hasDecoded) return
    images.set(file, source)
    complete(text)
  }

  createEffect(() => {
    content()
    const access = files()
    text.classList.toggle('with-files', access !== undefined)
    if (!access || !isNear()) return
    complete(text)
    for (const { dataset } of text.querySelectorAll<HTMLElement>(`.${FILE_IMAGE}`))
      if (dataset.file && !images.has(dataset.file)) void read(dataset.file, access)
  })

  text.addEventListener('click', (event) => {
    const link = (event.target as Element).closest<HTMLElement>(`.${FILE_LINK}`)
    if (!link) return
    event.preventDefault()
    const path = filePathOf(link.dataset.file ?? '')
    if (path) files()?.open(path)
  })
  return (part) => {
    if (untrack(files)) complete(part)
  }
}
