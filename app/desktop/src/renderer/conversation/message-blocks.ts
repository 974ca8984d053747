/**
 * Maximum number of messages in a block. If one element has thousands of children, the browser needs longer than a
 * frame for each change.
 */
const BLOCK_SIZE = 50

export interface MessageBlock<Message> {
  id: string
  messages: readonly Message[]
}

/**
 * Divides a list of messages into blocks, each of which becomes one element. A message stays in its block while other
 * messages are added or removed. Unchanged blocks keep their objects, so that they are not rendered again.
 */
export function divideIntoBlocks<Message extends { id: string }>(
  messages: readonly Message[],
  before: readonly MessageBlock<Message>[],
): MessageBlock<Message>[] {
  const known = new Map(before.map((block) => [block.id, block]))
  const blockOf = new Map(before.flatMap(({ id, messages }) => messages.map((message) => [message.id, id])))
  const blocks = new Map<string, Message[]>()
  let last = ''
  for (const message of messages) {
    const own = blockOf.get(message.id)
    const fits = own === undefined ? (blocks.get(last)?.length ?? BLOCK_SIZE) < BLOCK_SIZE : blocks.has(own)
    if (!fits) {
      last = own ?? crypto.randomUUID()
      blocks.set(last, [])
    }
    blocks.get(last)!.push(message)
  }
  return [...blocks].map(([id, messages]) => {
    const existing = known.get(id)
    const isSame =
      existing?.messages.length === messages.length &&
      messages.every((message, index) => message === existing.messages[index])
    return isSame ? existing : { id, messages }
  })
}
