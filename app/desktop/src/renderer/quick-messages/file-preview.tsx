import type { WorkspaceImageFile, WorkspaceTextFile } from '@quillmere/domain/workspace-records'
import { Show } from 'solid-js'
import { ImageFilePreviewPanel, TextFilePreviewPanel } from '../workspace/files/file-previews.tsx'
import { isPreviewableImageFile, type QuickMessageFiles } from './files.ts'

type OpenFile = NonNullable<ReturnType<QuickMessageFiles['preview']['file']>>

/** A file of the chat's folder, in place of the messages. */
export function FilePreview(props: { file: OpenFile; onClose: () => void }) {
  const path = () => props.file.entry.path
  const absolutePath = () => props.file.content?.absolutePath || props.file.entry.absolutePath
  const image = () => props.file.content as WorkspaceImageFile | undefined
  const text = () => props.file.content as WorkspaceTextFile | undefined
  return (
    <div class="chat-preview">
      <Show
        when={isPreviewableImageFile(path())}
        fallback={
          <TextFilePreviewPanel
            filePath={path()}
            absolutePath={absolutePath()}
            content={text()?.content}
            sizeBytes={text()?.sizeBytes}
            loading={props.file.loading}
            error={props.file.error}
            onClose={props.onClose}
          />
        }
      >
        <ImageFilePreviewPanel
          filePath={path()}
          absolutePath={absolutePath()}
          dataUrl={image()?.dataUrl}
          mimeType={image()?.mimeType}
          sizeBytes={image()?.sizeBytes}
          loading={props.file.loading}
          error={props.file.error}
          onClose={props.onClose}
        />
      </Show>
    </div>
  )
}
