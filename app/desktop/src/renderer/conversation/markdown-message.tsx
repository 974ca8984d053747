import DOMPurify from 'dompurify'
import { createRenderEffect } from 'solid-js'
import { bidiPieces } from '../ui/mark-bidi.tsx'
import { documentBlocks, markdownBlocks, writtenBlocks } from './markdown.ts'
import { connectFiles } from './message-files.ts'
import { morphNode } from './morph-node.ts'
import './markdown-message.css'

/**
 * Shows an agent's text as Markdown. With `asWritten`, shows a user's text as it was typed. While the text grows,
 * unchanged paragraphs keep their elements, so that a selection in them is not lost.
 */
export function MarkdownMessage(props: { content: string; asWritten?: boolean; isDocument?: boolean }) {
  const message = (<div class="markdown-message selectable" />) as HTMLDivElement
  const completeFiles = connectFiles(message, () => props.content)
  createRenderEffect((shown: string[]) => {
    const toBlocks = props.asWritten ? writtenBlocks : props.isDocument ? documentBlocks : markdownBlocks
    const blocks = toBlocks(props.content)
    const same = blocks.findIndex((block, index) => block !== shown[index])
    const from = same < 0 ? blocks.length : same
    // Copy the children into an array: reading thousands of elements one by one from the live collection takes
    // minutes.
    const before = [...message.children]
    safeElements(blocks.slice(from)).forEach((element, index) => {
      completeFiles(element)
      const old = before[from + index]
      if (old) morphNode(old, element)
      else message.append(element)
    })
    for (const old of before.slice(blocks.length)) old.remove()
    return blocks
  }, [])
  return message
}

/** Returns sanitised elements, exactly one for each block of HTML: the sanitiser never removes a whole block. */
function safeElements(blocks: string[]): Element[] {
  const safe = DOMPurify.sanitize(blocks.join(''), {
    ADD_TAGS: ['input'],
    ADD_ATTR: ['target', 'rel', 'class', 'type', 'disabled', 'checked', 'aria-label'],
    RETURN_DOM_FRAGMENT: true,
  })
  for (const code of safe?.querySelectorAll('code') ?? [])
    code.replaceChildren(...bidiPieces(code.textContent))
  return [...(safe?.children ?? [])]
}
