import { For, Show } from 'solid-js'
import { AttachmentThumb } from '../../conversation/attachments.tsx'
import { t } from '../../text/t.ts'
import type { Drafts } from './drafts.ts'

interface ComposerAttachmentsProps {
  drafts: Drafts
  /** The task or the chat that is written to. */
  taskId: string
  onRemoved: () => void
}

/** The pictures that go with the next prompt; nothing without any. */
export function ComposerAttachments(props: ComposerAttachmentsProps) {
  const attachments = () => props.drafts.attachmentsOf(props.taskId)
  const error = () => props.drafts.errorOf(props.taskId)
  return (
    <Show when={attachments().length > 0 || error()}>
      <section class="composer-attachments" aria-label={t('composerAttachments')}>
        {/* Above the pictures: they keep their place when it goes. */}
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
