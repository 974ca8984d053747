import { createMemo } from 'solid-js'
import { renderMarkdown } from './markdown.ts'
import './markdown-message.css'

export function MarkdownMessage(props: { content: string }) {
  const html = createMemo(() => renderMarkdown(props.content))
  return <div class="markdown-message selectable" innerHTML={html()} />
}
