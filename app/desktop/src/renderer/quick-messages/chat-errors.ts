import { createMemo } from 'solid-js'
import { createTaskMap } from '../lib/task-map.ts'

interface ChatError {
  message: string
  /** The chat that it is about. Above another one it would puzzle the user. */
  chatId?: string | undefined
}

/** What went wrong and still does: each cause ends with its next success. */
export function createChatErrors(activeConversationId: () => string) {
  const byCause = createTaskMap<ChatError>()
  return {
    tell: (cause: string, message: string, chatId?: string) => byCause.set(cause, { message, chatId }),
    end: byCause.delete,
    endAll: byCause.clear,
    /** The newest one, or nothing. */
    shown: createMemo(
      () =>
        Object.values(byCause.all()).findLast(
          ({ chatId }) => chatId === undefined || chatId === activeConversationId(),
        )?.message ?? '',
    ),
  }
}

export type ChatErrors = ReturnType<typeof createChatErrors>
