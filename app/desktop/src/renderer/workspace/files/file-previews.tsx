import Check from 'lucide-solid/icons/check'
import Copy from 'lucide-solid/icons/copy'
import { createMemo, type JSX, Show } from 'solid-js'
import { createCopy } from '../../ui/copy.ts'
import { exactText } from '../../ui/exact-text.tsx'
import { CodeView } from '../panels/code-view.tsx'
import { Preview, PreviewNote } from '../panels/preview.tsx'
import { formatFileSize, inferLanguageLabel } from './preview-labels.ts'
import './file-previews.css'

interface FilePreviewProps {
  filePath: string
  absolutePath?: string
  /** Not known while the file is being read. */
  sizeBytes?: number
  loading: boolean
  error?: string
  onClose: () => void
}

const fullPath = (file: FilePreviewProps) => file.absolutePath || file.filePath

/** What a preview of any file has around its content. */
function FilePreview(props: {
  file: FilePreviewProps
  kind: string
  loadingText: string
  children: JSX.Element
}) {
  const path = () => fullPath(props.file)
  const { copied, copy } = createCopy()
  return (
    <Preview
      path={path()}
      actions={
        <button
          type="button"
          class="icon-button"
          title="Copy path"
          aria-label="Copy file path"
          onClick={() => void copy(path())}
        >
          {copied() ? <Check size={14} /> : <Copy size={14} />}
        </button>
      }
      meta={
        <>
          <span>{props.kind}</span>
          <span>
            {props.file.sizeBytes !== undefined && formatFileSize(props.file.sizeBytes)}
            {props.file.sizeBytes === undefined && props.file.loading && 'Loading'}
          </span>
        </>
      }
      onClose={props.file.onClose}
    >
      <Show
        when={!props.file.loading && !props.file.error}
        fallback={
          <PreviewNote>{props.file.loading ? props.loadingText : (props.file.error ?? '')}</PreviewNote>
        }
      >
        {props.children}
      </Show>
    </Preview>
  )
}

export function TextFilePreviewPanel(props: FilePreviewProps & { content?: string }) {
  const lines = createMemo(() => (props.content ?? '').replaceAll('\r\n', '\n').split('\n'))
  return (
    <FilePreview file={props} kind={inferLanguageLabel(props.filePath)} loadingText="Loading file...">
      <CodeView class="text-file" label={`Preview for ${fullPath(props)}`} lines={lines()}>
        {(block, first) => (
          <>
            <pre class="line-numbers" aria-hidden="true">
              {block.map((_, index) => first + index + 1).join('\n')}
            </pre>
            <pre class="selectable">{exactText(block.join('\n'))}</pre>
          </>
        )}
      </CodeView>
    </FilePreview>
  )
}

export function ImageFilePreviewPanel(props: FilePreviewProps & { dataUrl?: string; mimeType?: string }) {
  return (
    <FilePreview
      file={props}
      kind={props.mimeType || inferLanguageLabel(props.filePath)}
      loadingText="Loading image..."
    >
      <section class="image-file" aria-label={`Preview for ${fullPath(props)}`}>
        <img src={props.dataUrl} alt={props.filePath} />
      </section>
    </FilePreview>
  )
}
