import { For, Show } from 'solid-js'
import { AttachmentThumb } from '../../conversation/attachments.tsx'
import { t } from '../../text/t.ts'
import type { Drafts } from './drafts.ts'

interface ComposerAttachmentsProps {
  drafts: Drafts
  /** ID of the task or chat to which the user is writing. */
  taskId: string
  onRemoved: () => void
}

/** Shows the images of the next prompt, if there are any. */
export function ComposerAttachments(props: ComposerAttachmentsProps) {
  const attachments = () => props.drafts.attachmentsOf(props.taskId)
  const error = () => props.drafts.errorOf(props.taskId)
  return (
    <Show when={attachments().length > 0 || error()}>
      <section class="composer-attachments" aria-label={t('composerAttachments')}>
        {/* Shown above the images, so that they stay in place when the error disappears. */}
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
