import { isWikiHtmlPath } from '@quillmere/domain/wiki-paths'
import { Show } from 'solid-js'
import { WikiMarkdownDocument } from './markdown-document.tsx'
import type { WikiDocumentProps } from './source.ts'
import { WikiFrame } from './wiki-frame.tsx'

export function WikiDocument(props: WikiDocumentProps) {
  return (
    <Show
      when={props.source.readAsset && isWikiHtmlPath(props.source.filePath) && props.source}
      keyed
      fallback={<WikiMarkdownDocument {...props} />}
    >
      {/* `keyed` makes sure that each document gets a new frame. */}
      {(source) => <WikiFrame {...props} source={source} />}
    </Show>
  )
}
