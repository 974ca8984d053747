import { For, Show } from 'solid-js'
import { AttachmentThumb } from '../../conversation/attachments.tsx'
import { t } from '../../text/t.ts'
import type { ComposerAttachment } from '../../turns/records.ts'

interface ComposerAttachmentsProps {
  attachments: readonly ComposerAttachment[]
  /** Empty for none. */
  attachmentError: string
  onRemoveAttachment: (attachmentId: string) => void
}

/** The pictures that go with the next prompt. */
export const ComposerAttachments = (props: ComposerAttachmentsProps) => (
  <section class="composer-attachments" aria-label={t('composerAttachments')}>
    <For each={props.attachments}>
      {(attachment) => (
        <AttachmentThumb
          attachment={attachment}
          previewDataUrl={attachment.previewDataUrl}
          removable
          onRemove={() => props.onRemoveAttachment(attachment.id)}
        />
      )}
    </For>
    <Show when={props.attachmentError}>
      <p class="message error" role="alert">
        {props.attachmentError}
      </p>
    </Show>
  </section>
)
