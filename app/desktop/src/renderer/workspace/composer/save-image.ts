import type { ImageAttachment, PastedImage } from '@quillmere/domain/shell-records'
import { getBridge } from '../../lib/bridge.ts'
import { messageOf } from '../../lib/log.ts'

export const MAX_COMPOSER_ATTACHMENTS = 5
export const TOO_MANY = `You can attach up to ${MAX_COMPOSER_ATTACHMENTS} images.`

export type SavedImage =
  | { attachment: ImageAttachment; error?: undefined }
  /** Why it could not be saved. */
  | { attachment?: undefined; error: string }

interface SaveOptions {
  userId: string
  /** The task or the chat that is written to. */
  taskId: string
  /** What is said without the desktop application. */
  unavailable: string
  /** For a failure that says nothing of itself. */
  failure: string
}

/** Makes a file of a picture, which an agent can look at. */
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
