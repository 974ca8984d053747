import { createMemo } from 'solid-js'
import { createTaskMap } from '../lib/task-map.ts'

interface ChatError {
  message: string
  /** Chat that the error belongs to. The error is shown only while this chat is open. Without an id it is always
   * shown. */
  chatId?: string | undefined
}

/** Current errors by cause. An error is removed when the operation that caused it next succeeds. */
export function createChatErrors(activeConversationId: () => string) {
  const byCause = createTaskMap<ChatError>()
  return {
    tell: (cause: string, message: string, chatId?: string) => byCause.set(cause, { message, chatId }),
    end: byCause.delete,
    endAll: byCause.clear,
    /** The newest error to show, or an empty string. */
    shown: createMemo(
      () =>
        Object.values(byCause.all()).findLast(
          ({ chatId }) => chatId === undefined || chatId === activeConversationId(),
        )?.message ?? '',
    ),
  }
}

export type ChatErrors = ReturnType<typeof createChatErrors>
