import type { PastedImage } from '@quillmere/domain/shell-records'
import { batch, createSignal, untrack } from 'solid-js'
import type { ComposerAttachment } from '../app/turns/records.ts'
import { getBridge } from '../lib/bridge.ts'
import { messageOf } from '../lib/log.ts'
import { MAX_COMPOSER_ATTACHMENTS, TOO_MANY } from '../workspace/composer/images.ts'

/** What the user has not sent yet. It stays while they look into other chats, and while the page is closed. */
export function createQuickMessageDraft(userId: string, activeConversationId: () => string) {
  const [text, setText] = createSignal('')
  const [attachments, setAttachments] = createSignal<readonly ComposerAttachment[]>([])
  const [attachmentError, setAttachmentError] = createSignal('')
  const isFull = () => untrack(attachments).length >= MAX_COMPOSER_ATTACHMENTS

  async function addImage({ dataUrl, mimeType, name, width, height }: PastedImage): Promise<void> {
    const taskId = untrack(activeConversationId)
    const bridge = getBridge()
    if (!taskId) return
    setAttachmentError('')
    if (isFull()) return void setAttachmentError(TOO_MANY)
    if (!bridge)
      return void setAttachmentError('Image attachment is available only inside the desktop runtime.')
    const isCurrent = () => untrack(activeConversationId) === taskId
    try {
      const saved = await bridge.attachments.saveImage({
        userId,
        taskId,
        dataUrl,
        mimeType,
        name,
        width,
        height,
      })
      if (!isCurrent()) return
      if (!saved.ok) return void setAttachmentError(saved.error)
      // Several images may have been saved side by side.
      if (isFull()) return void setAttachmentError(TOO_MANY)
      setAttachments((images) => [...images, { ...saved.attachment, previewDataUrl: dataUrl }])
    } catch (error) {
      if (isCurrent()) setAttachmentError(messageOf(error) || 'Unable to save image attachment.')
    }
  }

  return {
    text,
    setText,
    attachments,
    attachmentError,
    setAttachmentError,
    addImage,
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
