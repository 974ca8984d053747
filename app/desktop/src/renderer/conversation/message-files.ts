import { type Accessor, createContext, createEffect, untrack, useContext } from 'solid-js'
import { FILE_IMAGE, FILE_LINK, filePathOf } from './markdown.ts'
import { NearView } from './near-view.ts'

/** Access to the files whose paths occur in a message. */
export interface MessageFiles {
  /** Resolves to a data URL, or to `undefined` if the file is not an image or cannot be read. */
  readImage: (path: string) => Promise<string | undefined>
  open: (path: string) => void
}

/**
 * Solid context that gives messages access to files. Without a provider, an image shows its description and clicks on
 * file links do nothing.
 */
export const MessageFilesContext = createContext<Accessor<MessageFiles | undefined>>(() => undefined)

/**
 * Shows the images whose paths occur in a message, and opens a linked file when the user clicks the link. Returns a
 * function that adds the same images and links to a new version of the message's elements. Call that function before
 * the new version replaces the old one: otherwise the images would disappear each time the text grows.
 */
export function connectFiles(text: HTMLElement, content: () => string): (part: ParentNode) => void {
  const files = useContext(MessageFilesContext)
  const isNear = useContext(NearView)
  /**
   * The images of the message as data URLs, by their path in the text. The value is an empty string while the
   * file is being read, or if it cannot be shown as an image.
   */
  const images = new Map<string, string>()

  /** Completes newly rendered elements: adds the links to files, and the images that have been read. */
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
    // Set `href` again, because a link without one cannot be reached by keyboard. The sanitiser removes addresses such
    // as "app.ts:12", because it treats "app.ts" as an unknown protocol.
    for (const link of part.querySelectorAll<HTMLAnchorElement>(`.${FILE_LINK}`)) link.href = './'
  }

  async function read(file: string, { readImage }: MessageFiles): Promise<void> {
    images.set(file, '')
    const source = await readImage(filePathOf(file))
    if (!source) return
    // Decode the image before it is shown: until then it has no size, and the text below it would jump.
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
