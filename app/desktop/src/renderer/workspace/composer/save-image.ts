import type { ImageAttachment, PastedImage } from '@quillmere/domain/shell-records'
import { getBridge } from '../../lib/bridge.ts'
import { messageOf } from '../../lib/log.ts'

export const MAX_COMPOSER_ATTACHMENTS = 5
export const TOO_MANY = `You can attach up to ${MAX_COMPOSER_ATTACHMENTS} images.`

export type SavedImage =
  | { attachment: ImageAttachment; error?: undefined }
  /** Message for the user that says why the image could not be saved. */
  | { attachment?: undefined; error: string }

interface SaveOptions {
  userId: string
  /** ID of the task or chat to which the image belongs. */
  taskId: string
  /** Error message if the page runs in an ordinary browser, where images cannot be saved. */
  unavailable: string
  /** Message that is shown if an error has no message of its own. */
  failure: string
}

/** Saves an image to a file, because agents read images from disk. */
export async function saveComposerImage(
  { dataUrl, mimeType, name, width, height }: PastedImage,
  { userId, taskId, unavailable, failure }: SaveOptions,
): Promise<SavedImage> {
  const bridge = getBridge()
  if (!bridge) return { error: unavailable }
  try {
    const input = { userId, taskId, dataUrl, mimeType, name, width, height }
    const saved = await bridge.attachments.saveImage(input)
    return saved.ok ? { attachment: saved.attachment } : { error: saved.error || failure }
  } catch (error) {
    return { error: messageOf(error) || failure }
  }
}
