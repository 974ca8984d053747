import { isRecord } from '@quillmere/domain/checks'
import { deleteLocalJson, readLocalJson, userLocalKey } from '../storage/json-cache.ts'
import type { Chats } from './chats.ts'
import { type Chat, conversationFields } from './records.ts'
import { answered, failed, STOPPED } from './turn-messages.ts'

/** Earlier versions stored unfinished turns and unsent changes in a file of their own. Moves them to the chats and
 * deletes the file. */
export async function migrateUnfinishedTurns(chats: Chats): Promise<void> {
  const key = userLocalKey(chats.userId, 'quick-message-unfinished.json')
  const parse = (stored: unknown) => (isRecord(stored) ? Object.entries(stored) : null)
  const entries = await readLocalJson(key, parse, [])
  const saves: Promise<boolean>[] = []
  for (const [id, value] of entries) {
    if (!isRecord(value) || !chats.find(id)) continue
    const { isNew, isDeleted, fields, messages, turn } = value
    const isNamed = (names: unknown, name: string) => Array.isArray(names) && names.includes(name)
    const unsent: Chat['unsent'] = [
      ...(isNew ? (['new'] as const) : []),
      ...(isDeleted ? (['deleted'] as const) : []),
      'messages',
      ...conversationFields.filter((field) => isNamed(fields, field)),
    ]
    const answerId = isRecord(turn) && turn.answerId
    const timeline = chats.timelineOf(id)
    chats.changeChat(id, (chat) => ({ ...chat, unsent }))
    timeline.change((items) =>
      items.map((message) => {
        if (message.id === answerId) return answered(message, failed(STOPPED))
        return isNamed(messages, message.id) ? { ...message, unsent: true as const } : message
      }),
    )
    saves.push(timeline.save())
  }
  const saved = await Promise.all([...saves, chats.conversations.save()])
  if (entries.length && saved.every(Boolean)) await deleteLocalJson(key)
}
