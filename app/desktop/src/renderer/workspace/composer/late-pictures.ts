import type { ComposerAttachment, TaskPromptOptions } from '../../turns/records.ts'
import { MAX_COMPOSER_ATTACHMENTS, type SavedPicture, TOO_MANY } from './save-picture.ts'

/** Pictures that were added to a text before it was sent, and are still being saved. */
export type LatePictures = Promise<readonly SavedPicture[]>

export interface ComposerPromptOptions extends TaskPromptOptions {
  latePictures?: LatePictures
}

/** All that goes with a text. With an error it cannot be sent as its user meant it. */
interface Pictures {
  attachments: ComposerAttachment[]
  error?: string
}

/** Sends the texts of each task or chat in the order in which they were written, each with all of its pictures. */
export function createSendOrder() {
  const waiting = new Map<string, Promise<void>>()
  /** Calls `send` at once, unless pictures of this text or of one before it are still to come. */
  return function sendInOrder(
    id: string,
    held: readonly ComposerAttachment[],
    late: LatePictures | undefined,
    send: (pictures: Pictures) => void,
  ): void {
    const before = waiting.get(id)
    if (!before && !late) {
      send({ attachments: [...held] })
      return
    }
    const sending = Promise.all([late, before]).then(([saved = []]) => {
      if (waiting.get(id) === sending) waiting.delete(id)
      const attachments = [...held, ...saved.flatMap(({ attachment }) => attachment ?? [])]
      const refused = saved.find(({ error }) => error)?.error
      send({
        attachments,
        error: refused ?? (attachments.length > MAX_COMPOSER_ATTACHMENTS ? TOO_MANY : undefined),
      })
    })
    waiting.set(id, sending)
  }
}
