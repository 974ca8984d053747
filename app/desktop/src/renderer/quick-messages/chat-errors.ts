import { createMemo } from 'solid-js'
import { createTaskMap } from '../lib/task-map.ts'

interface ChatError {
  message: string
  /** Id of the chat that the error belongs to. The error is shown only while this chat is open. An error without an
   * id is always shown. */
  chatId?: string | undefined
}

/** The errors that the page has to show, by the operation that failed. When that operation succeeds the next time,
 * its error is removed. */
export function createChatErrors(activeConversationId: () => string) {
  const byCause = createTaskMap<ChatError>()
  return {
    tell: (cause: string, message: string, chatId?: string) => byCause.set(cause, { message, chatId }),
    end: byCause.delete,
    endAll: byCause.clear,
    /** Returns the newest error to show, or an empty string if there is none. */
    shown: createMemo(
      () =>
        Object.values(byCause.all()).findLast(
          ({ chatId }) => chatId === undefined || chatId === activeConversationId(),
        )?.message ?? '',
    ),
  }
}

export type ChatErrors = ReturnType<typeof createChatErrors>
