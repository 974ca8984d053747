import type { ImageAttachment, PastedImage } from '@quillmere/domain/shell-records'
import { type Accessor, createSignal } from 'solid-js'
import { addImage } from '../workspace/composer/add-image.ts'
import type { Session } from './session.ts'
import type { TaskRecords } from './task-records.ts'
import type { ComposerAttachment } from './turns/records.ts'

interface Options {
  session: Session
  taskRecords: TaskRecords
  activeTaskId: Accessor<string>
}

/** What the user has not sent yet, for every task. */
export function createComposer({ session, taskRecords, activeTaskId }: Options) {
  const { composerDraftByTask, composerDraftResetByTask, composerAttachmentsByTask } = taskRecords
  const [resetAllKey, setResetAllKey] = createSignal(0)
  const [composerAttachmentError, setComposerAttachmentError] = createSignal('')
  const attachmentsOf = (taskId: string) => composerAttachmentsByTask.get(taskId) ?? []

  function clearComposerDraft(taskId?: string): void {
    setComposerAttachmentError('')
    if (taskId) {
      composerDraftByTask.delete(taskId)
      composerAttachmentsByTask.delete(taskId)
      // Also for an empty draft: the composer may hold text that it has not written back.
      composerDraftResetByTask.update(taskId, (count = 0) => count + 1)
    } else {
      composerDraftByTask.clear()
      composerAttachmentsByTask.clear()
      setResetAllKey((key) => key + 1)
    }
  }

  async function addComposerImageAttachment(image: PastedImage): Promise<void> {
    const taskId = activeTaskId()
    const userId = session.userId()
    if (!taskId || !userId) return
    await addImage(image, {
      userId,
      taskId,
      isOpen: () => activeTaskId() === taskId && session.userId() === userId,
      attachments: () => attachmentsOf(taskId),
      add: (attachment) => composerAttachmentsByTask.set(taskId, [...attachmentsOf(taskId), attachment]),
      onError: setComposerAttachmentError,
      unavailable: 'Image paste is available only inside the desktop runtime.',
      failure: 'Unable to save pasted image.',
    })
  }

  return {
    composerText: () => composerDraftByTask.get(activeTaskId()) ?? '',
    /** The composer reloads its text when this changes. */
    composerResetKey: () => resetAllKey() + (composerDraftResetByTask.get(activeTaskId()) ?? 0),
    composerAttachments: () => attachmentsOf(activeTaskId()),
    composerAttachmentError,
    setComposerAttachmentError,
    setComposerDraft(taskId: string, text: string): void {
      if (taskId) composerDraftByTask.update(taskId, () => text || undefined)
    },
    /** Without a task the drafts of all of them. */
    clearComposerDraft,
    addComposerImageAttachment,
    removeComposerAttachment(attachmentId: string): void {
      setComposerAttachmentError('')
      composerAttachmentsByTask.update(activeTaskId(), (current = []) => {
        const rest = current.filter(({ id }) => id !== attachmentId)
        return rest.length ? rest : undefined
      })
    },
  }
}

export type Composer = ReturnType<typeof createComposer>

/** As it goes into a prompt. */
export function stripComposerPreview({
  previewDataUrl: _,
  ...attachment
}: ComposerAttachment): ImageAttachment {
  return attachment
}
