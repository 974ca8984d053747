import type { ImageAttachment } from '@quillmere/domain/shell-records'
import X from 'lucide-solid/icons/x'
import { Index, Show } from 'solid-js'
import { t } from '../text/t.ts'
import { createLightbox, type LightboxImage } from './image-lightbox.tsx'
import { ImageSaveButton } from './image-save-button.tsx'
import { createStoredImage, showImageMenu } from './stored-image.ts'
import './attachments.css'

export function MessageAttachments(props: { attachments: readonly ImageAttachment[] | undefined }) {
  const { open, Lightbox } = createLightbox()
  return (
    <Show when={props.attachments?.length}>
      <div class="message-attachments">
        <Index each={props.attachments}>
          {(attachment) => <AttachmentThumb attachment={attachment()} onOpen={open} />}
        </Index>
      </div>
      <Lightbox />
    </Show>
  )
}

interface AttachmentThumbProps {
  attachment: ImageAttachment
  /**
   * Called when the user clicks the image, to enlarge it. Without this callback, the image can be neither enlarged nor
   * saved.
   */
  onOpen?: (image: LightboxImage) => void
  removable?: boolean
  onRemove?: () => void
}

export function AttachmentThumb(props: AttachmentThumbProps) {
  const name = () => props.attachment.name
  const localPath = () => props.attachment.localPath
  const source = createStoredImage(localPath)
  const preview = () => (
    <Show when={source()} fallback={source() === '' && t('onOtherMachine')}>
      <img src={source()} alt={name()} />
    </Show>
  )
  return (
    <figure class="attachment-thumb" title={`${name()}\n${localPath()}`}>
      <Show when={props.onOpen} fallback={<div class="preview">{preview()}</div>}>
        <button
          type="button"
          class="preview"
          title={t('openImagePreview')}
          aria-label={t('openImagePreview')}
          disabled={!source()}
          onClick={() => props.onOpen?.({ src: source()!, name: name(), localPath: localPath() })}
          onContextMenu={(event) => showImageMenu(event, localPath())}
        >
          {preview()}
        </button>
      </Show>
      <figcaption>
        <span class="cut">{name()}</span>
        <Show when={props.onOpen && source()}>
          <ImageSaveButton localPath={localPath()} />
        </Show>
      </figcaption>
      <Show when={props.removable}>
        <button
          type="button"
          class="remove"
          data-each-press
          aria-label={`Remove ${name()}`}
          onClick={(event) => {
            event.stopPropagation()
            props.onRemove?.()
          }}
        >
          <X size={12} />
        </button>
      </Show>
    </figure>
  )
}
