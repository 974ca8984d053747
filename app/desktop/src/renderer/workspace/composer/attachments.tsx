import { For, Show } from 'solid-js'
import { AttachmentThumb } from '../../conversation/attachments.tsx'
import { t } from '../../text/t.ts'
import type { Drafts } from './drafts.ts'

interface ComposerAttachmentsProps {
  drafts: Drafts
  /** ID of the task or chat whose draft is shown. */
  taskId: string
  onRemoved: () => void
}

/** Shows the images that will be sent with the next prompt, and an error if one could not be added. */
export function ComposerAttachments(props: ComposerAttachmentsProps) {
  const attachments = () => props.drafts.attachmentsOf(props.taskId)
  const error = () => props.drafts.errorOf(props.taskId)
  return (
    <Show when={attachments().length > 0 || error()}>
      <section class="composer-attachments" aria-label={t('composerAttachments')}>
        {/* The error is above the images, so that they do not move when it disappears. */}
        <Show when={error()}>
          <p class="message error" role="alert">
            {error()}
          </p>
        </Show>
        <For each={attachments()}>
          {(attachment) => (
            <AttachmentThumb
              attachment={attachment}
              removable
              onRemove={() => {
                props.drafts.detach(props.taskId, attachment.id)
                props.onRemoved()
              }}
            />
          )}
        </For>
      </section>
    </Show>
  )
}
