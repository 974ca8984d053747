import DOMPurify from 'dompurify'
import { createRenderEffect } from 'solid-js'
import { FILE_LINK, markdownBlocks } from './markdown.ts'
import { turnInto } from './turn-into.ts'
import './markdown-message.css'

/** Shows a text with Markdown. While the text grows, what stands there already stays. */
export function MarkdownMessage(props: { content: string }) {
  const message =
    // biome-ignore lint/a11y/useKeyWithClickEvents: a link is clicked by the keyboard too
    // biome-ignore lint/a11y/noStaticElementInteractions: only its links are followed
    (<div class="markdown-message selectable" onClick={keepPlace} />) as HTMLDivElement
  createRenderEffect((shown: string[]) => {
    const blocks = markdownBlocks(props.content)
    blocks.forEach((html, index) => {
      if (html === shown[index]) return
      const block = safeElement(html)
      const old = message.children[index]
      if (old) turnInto(old, block)
      else message.append(block)
    })
    while (message.children.length > blocks.length) message.lastElementChild!.remove()
    return blocks
  }, [])
  return message
}

/** Each block is one element, whatever the sanitiser leaves of it. */
function safeElement(html: string): Element {
  const safe = DOMPurify.sanitize(html, {
    ADD_TAGS: ['input'],
    ADD_ATTR: ['target', 'rel', 'class', 'type', 'disabled', 'checked', 'aria-label'],
    RETURN_DOM_FRAGMENT: true,
  })
  return safe?.firstElementChild ?? document.createElement('p')
}

function keepPlace(event: MouseEvent & { target: Element }): void {
  if (event.target.closest(`.${FILE_LINK}`)) event.preventDefault()
}
