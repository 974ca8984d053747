import DOMPurify from 'dompurify'
import { createRenderEffect } from 'solid-js'
import { bidiPieces } from '../ui/mark-bidi.tsx'
import { documentBlocks, markdownBlocks, writtenBlocks } from './markdown.ts'
import { connectFiles } from './message-files.ts'
import { morphNode } from './morph-node.ts'
import './markdown-message.css'

/** Renders Markdown, or user text as it was written. When the text grows, unchanged blocks keep their elements. */
export function MarkdownMessage(props: { content: string; asWritten?: boolean; isDocument?: boolean }) {
  const message = (<div class="markdown-message selectable" />) as HTMLDivElement
  const completeFiles = connectFiles(message, () => props.content)
  createRenderEffect((shown: string[]) => {
    const toBlocks = props.asWritten ? writtenBlocks : props.isDocument ? documentBlocks : markdownBlocks
    const blocks = toBlocks(props.content)
    const same = blocks.findIndex((block, index) => block !== shown[index])
    const from = same < 0 ? blocks.length : same
    // Copy the live collection: reading thousands of elements from it one by one takes minutes.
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

/** Returns one element for each block: the sanitiser never removes a whole block. */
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
