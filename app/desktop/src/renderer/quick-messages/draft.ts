import type { PastedImage } from '@quillmere/domain/shell-records'
import { batch, createSignal } from 'solid-js'
import type { ComposerAttachment } from '../turns/records.ts'
import {
  MAX_COMPOSER_ATTACHMENTS,
  type SavedPicture,
  savePicture,
} from '../workspace/composer/save-picture.ts'

/** What the user has not sent yet. It stays while they look into other chats, and while the page is closed. */
export function createQuickMessageDraft(userId: string) {
  const [text, setText] = createSignal('')
  const [attachments, setAttachments] = createSignal<readonly ComposerAttachment[]>([])
  const [attachmentError, setAttachmentError] = createSignal('')

  return {
    text,
    setText,
    attachments,
    attachmentError,
    setAttachmentError,
    savePicture: (image: PastedImage, taskId: string): Promise<SavedPicture> =>
      savePicture(image, {
        userId,
        taskId,
        unavailable: 'Image attachment is available only inside the desktop runtime.',
        failure: 'Unable to save image attachment.',
      }),
    addAttachment: (attachment: ComposerAttachment) => setAttachments((images) => [...images, attachment]),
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
    /** Puts back what could not be sent, in front of what was written since. */
    putBack: (given: string, images: readonly ComposerAttachment[], error = '') =>
      batch(() => {
        setText((now) => (now ? `${given}\n${now}` : given))
        setAttachments((now) => [...images, ...now].slice(0, MAX_COMPOSER_ATTACHMENTS))
        setAttachmentError(error)
      }),
  }
}
