import type { LocalMetadata } from './local-metadata.ts'
import { formatMessageTime } from './timeline.ts'

type Timed = LocalMetadata & { id: string; createdAt: string; createdAtIso?: string }

/**
 * Moves the messages in `last` to the end of the conversation. Their timestamps are raised if needed: messages are
 * sorted by time, and the clocks of different machines differ.
 */
export function putLast<Message extends Timed>(
  local: readonly Message[],
  last: readonly Message[],
): readonly Message[] {
  const ids = new Set(last.map(({ id }) => id))
  const list = local.filter(({ id }) => !ids.has(id))
  for (const message of last) list.push(notBefore(list.at(-1), message))
  return list
}

function notBefore<Message extends Timed>(newest: Message | undefined, message: Message): Message {
  const time = Date.parse(newest?.createdAtIso ?? '')
  if (!(Date.parse(message.createdAtIso ?? '') <= time)) return message
  const createdAtIso = new Date(time + 1).toISOString()
  return { ...message, createdAtIso, createdAt: formatMessageTime(createdAtIso), unsent: true }
}
