import DOMPurify from 'dompurify'
import MarkdownIt from 'markdown-it'
import { normalizeMarkdownForDisplay } from './readable-paragraphs.ts'

const renderer = new MarkdownIt({ html: false, breaks: true, linkify: true, typographer: false })

renderer.renderer.rules.link_open = (tokens, index, options, _env, self) => {
  tokens[index]!.attrSet('target', '_blank')
  tokens[index]!.attrSet('rel', 'noreferrer noopener')
  return self.renderToken(tokens, index, options)
}

/** Text in, HTML out that is safe to show. */
export const renderMarkdown = (content: string): string =>
  DOMPurify.sanitize(renderer.render(normalizeMarkdownForDisplay(content)), {
    ADD_TAGS: ['input'],
    ADD_ATTR: ['target', 'rel', 'class', 'type', 'disabled', 'checked', 'aria-label'],
  })
