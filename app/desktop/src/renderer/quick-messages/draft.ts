import type { PastedImage } from '@quillmere/domain/shell-records'
import { batch, createSignal, untrack } from 'solid-js'
import type { ComposerAttachment } from '../app/turns/records.ts'
import { addImage } from '../workspace/composer/add-image.ts'

/** What the user has not sent yet. It stays while they look into other chats, and while the page is closed. */
export function createQuickMessageDraft(userId: string, activeConversationId: () => string) {
  const [text, setText] = createSignal('')
  const [attachments, setAttachments] = createSignal<readonly ComposerAttachment[]>([])
  const [attachmentError, setAttachmentError] = createSignal('')

  async function addToDraft(image: PastedImage): Promise<void> {
    const taskId = untrack(activeConversationId)
    if (!taskId) return
    await addImage(image, {
      userId,
      taskId,
      isOpen: () => untrack(activeConversationId) === taskId,
      attachments: () => untrack(attachments),
      add: (attachment) => setAttachments((images) => [...images, attachment]),
      onError: setAttachmentError,
      unavailable: 'Image attachment is available only inside the desktop runtime.',
      failure: 'Unable to save image attachment.',
    })
  }

  return {
    text,
    setText,
    attachments,
    attachmentError,
    setAttachmentError,
    addImage: addToDraft,
    removeAttachment(id: string): void {
      setAttachmentError('')
      setAttachments((images) => images.filter((image) => image.id !== id))
    },
    clear: () =>
      batch(() => {
        setText('')
        setAttachments([])
        setAttachmentError('')
      }),
  }
}
