import type { PastedImage } from '@quillmere/domain/shell-records'
import type { ComposerAttachment } from '../../app/turns/records.ts'
import { getBridge } from '../../lib/bridge.ts'
import { messageOf } from '../../lib/log.ts'

export const MAX_COMPOSER_ATTACHMENTS = 5
export const TOO_MANY = `You can attach up to ${MAX_COMPOSER_ATTACHMENTS} images.`

interface Composer {
  userId: string
  /** The task or the chat that is written to. */
  taskId: string
  /** Whether its user still has it open. */
  isOpen: () => boolean
  attachments: () => readonly ComposerAttachment[]
  add: (attachment: ComposerAttachment) => void
  onError: (error: string) => void
  /** Without the desktop application. */
  unavailable: string
  /** For a failure that says nothing of itself. */
  failure: string
}

/** Saves a picture and puts it into a composer. One that is saved after its user has gone on is dropped. */
export async function addImage(
  { dataUrl, mimeType, name, width, height }: PastedImage,
  { userId, taskId, isOpen, attachments, add, onError, unavailable, failure }: Composer,
): Promise<void> {
  const bridge = getBridge()
  const isFull = () => attachments().length >= MAX_COMPOSER_ATTACHMENTS
  if (isFull()) return onError(TOO_MANY)
  if (!bridge) return onError(unavailable)
  try {
    const input = { userId, taskId, dataUrl, mimeType, name, width, height }
    const saved = await bridge.attachments.saveImage(input)
    if (!isOpen()) return
    if (!saved.ok) onError(saved.error)
    // Several images may have been saved side by side.
    else if (isFull()) onError(TOO_MANY)
    else add({ ...saved.attachment, previewDataUrl: dataUrl })
  } catch (error) {
    if (isOpen()) onError(messageOf(error) || failure)
  }
}
