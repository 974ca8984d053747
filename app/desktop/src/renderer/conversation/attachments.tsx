import type { ImageAttachment } from '@quillmere/domain/shell-records'
import { For, Show } from 'solid-js'

export interface AttachmentThumbProps {
  attachment: ImageAttachment
  /** A data URL that the caller already has. */
  previewDataUrl?: string
  onOpen?: (image: LightboxImage) => void
  removable?: boolean
  onRemove?: () => void
}

export interface LightboxImage {
  src: string
  name: string
  localPath: string
}

export function AttachmentThumb(props: AttachmentThumbProps) {
  return (
    <figure class="attachment-thumb" title={`${props.attachment.name}\n${props.attachment.localPath}`}>
      <Show when={props.previewDataUrl} fallback="IMG">
        <img src={props.previewDataUrl} alt={props.attachment.name} />
      </Show>
      <figcaption>{props.attachment.name}</figcaption>
      <Show when={props.removable}>
        <button
          type="button"
          aria-label={`Remove ${props.attachment.name}`}
          onClick={(event) => {
            event.stopPropagation()
            props.onRemove?.()
          }}
        >
          x
        </button>
      </Show>
    </figure>
  )
}

/** The images of a message. Nothing without any. */
export function MessageAttachments(props: { attachments: readonly ImageAttachment[] | undefined }) {
  return (
    <Show when={props.attachments?.length}>
      <div class="message-attachments">
        <For each={props.attachments}>{(attachment) => <AttachmentThumb attachment={attachment} />}</For>
      </div>
    </Show>
  )
}

/** The images that an answer names in its text. */
export function GeneratedImagePreviews(_props: { body: string }) {
  return null
}
