import type { PastedImage } from '@quillmere/domain/shell-records'
import { type Accessor, batch, createMemo } from 'solid-js'
import { createForUser } from '../lib/for-user.ts'
import { createTaskMap } from '../lib/task-map.ts'
import type { ComposerAttachment } from '../turns/records.ts'
import {
  MAX_COMPOSER_ATTACHMENTS,
  type SavedPicture,
  savePicture,
} from '../workspace/composer/save-picture.ts'
import type { Session } from './session.ts'

const createDrafts = () => ({
  texts: createTaskMap<string>(),
  /** Raised when the composer must drop its own copy of the text. */
  resets: createTaskMap<number>(),
  attachments: createTaskMap<readonly ComposerAttachment[]>(),
  errors: createTaskMap<string>(),
})

/** What the user has not sent yet, for every task. It is there again when they come back from signing out. */
export function createComposer(session: Session, activeTaskId: Accessor<string>) {
  const ofUser = createForUser(session.authSession, createDrafts)
  // Whoever signs out has just typed something, which the composer writes back when it goes.
  const drafts = createMemo<ReturnType<typeof createDrafts>>((last) => ofUser() ?? last, createDrafts())
  const attachmentsOf = (taskId: string) => drafts().attachments.get(taskId) ?? []

  /** Sets everything but the text's own copy in the composer; that follows. */
  function replace(
    taskId: string,
    { text = '', attachments = [], error = '' }: Partial<Written> = {},
    { texts, resets, ...own } = drafts(),
  ): void {
    batch(() => {
      texts.update(taskId, () => text || undefined)
      own.attachments.update(taskId, () => (attachments.length ? attachments : undefined))
      own.errors.update(taskId, () => error || undefined)
      // Also for an empty draft: the composer may hold text that it has not written back.
      resets.update(taskId, (count = 0) => count + 1)
    })
  }

  return {
    composerText: () => drafts().texts.get(activeTaskId()) ?? '',
    /** The composer reloads its text when this changes. */
    composerResetKey: () => drafts().resets.get(activeTaskId()) ?? 0,
    composerAttachments: () => attachmentsOf(activeTaskId()),
    composerAttachmentError: () => drafts().errors.get(activeTaskId()) ?? '',
    setComposerAttachmentError: (error: string) =>
      drafts().errors.update(activeTaskId(), () => error || undefined),
    setComposerDraft(taskId: string, text: string): void {
      if (taskId) drafts().texts.update(taskId, () => text || undefined)
    },
    clearComposerDraft: (taskId: string) => replace(taskId),
    /** Empties the composer of a task. What it held may come back, in front of what was written since. */
    take(taskId: string) {
      const own = drafts()
      const taken = { text: own.texts.get(taskId) ?? '', attachments: attachmentsOf(taskId) }
      replace(taskId)
      function putBack({ text, attachments, error }: Written): void {
        const since = own.texts.get(taskId)
        const all = [...attachments, ...(own.attachments.get(taskId) ?? [])]
        replace(
          taskId,
          {
            text: since ? `${text}\n${since}` : text,
            attachments: all.slice(0, MAX_COMPOSER_ATTACHMENTS),
            error,
          },
          own,
        )
      }
      return { ...taken, putBack }
    },
    saveComposerPicture: (image: PastedImage, taskId: string): Promise<SavedPicture> =>
      savePicture(image, {
        userId: session.userId(),
        taskId,
        unavailable: 'Image paste is available only inside the desktop runtime.',
        failure: 'Unable to save pasted image.',
      }),
    addComposerAttachment: (attachment: ComposerAttachment) =>
      drafts().attachments.set(activeTaskId(), [...attachmentsOf(activeTaskId()), attachment]),
    removeComposerAttachment(attachmentId: string): void {
      const rest = attachmentsOf(activeTaskId()).filter(({ id }) => id !== attachmentId)
      batch(() => {
        drafts().errors.delete(activeTaskId())
        drafts().attachments.update(activeTaskId(), () => (rest.length ? rest : undefined))
      })
    },
  }
}

interface Written {
  text: string
  attachments: readonly ComposerAttachment[]
  /** Why something that was added is not there. */
  error?: string
}
