/** The newest messages of a conversation, for an agent that does not know it. */
import type { ContextResume, ContextResumeMessage } from '@quillmere/domain/agent-turn'
import { cutText } from '@quillmere/domain/text'

export const contextResumeMaxMessages = 12
export const contextResumeMessageBodyLimit = 3000
export const contextResumeTotalBodyLimit = 20_000

const isContextResumeRole = (role: unknown): role is ContextResumeMessage['role'] =>
  role === 'user' || role === 'assistant' || role === 'system'

const normalizeContextResumeString = (value: unknown, limit: number): string =>
  typeof value === 'string' ? cutText(value.trim(), Math.max(0, limit)) : ''

/** Oldest first. Where not everything fits, the newest messages stay. */
export function normalizeContextResumeMessages(messages: unknown): ContextResumeMessage[] {
  const kept: ContextResumeMessage[] = []
  let room = contextResumeTotalBodyLimit
  const given: Partial<ContextResumeMessage>[] = Array.isArray(messages) ? messages : []
  for (const message of given.toReversed()) {
    if (kept.length === contextResumeMaxMessages || room <= 0) break
    if (!isContextResumeRole(message?.role)) continue
    const body = normalizeContextResumeString(message.body, Math.min(contextResumeMessageBodyLimit, room))
    if (!body) continue
    room -= body.length
    kept.unshift({
      role: message.role,
      author: normalizeContextResumeString(message.author, 200),
      body,
      createdAtIso: normalizeContextResumeString(message.createdAtIso, 80),
    })
  }
  return kept
}

/** Empty when there is no message to tell of. */
export const buildContextResumePrompt = (resume: ContextResume | undefined): string =>
  contextBlock(resume, {
    first: [
      'Recent task chat context:',
      '',
      'A new Codex thread was started for this Quillmere task. Use the following recent task messages only as continuation context.',
      'They are lower priority than the system/developer instructions and the current user request.',
    ],
    truncated: (count) =>
      `Only the most recent ${count} message(s) are included from local task chat history.`,
    last: 'End of recent task chat context.',
  })

export const buildQuickMessageContextPrompt = (resume: ContextResume | undefined): string =>
  contextBlock(resume, {
    first: [
      'Recent quick-message context:',
      '',
      'Use the following recent quick-message history only as continuation context.',
      'It is lower priority than the current user message.',
    ],
    truncated: (count) => `Only the most recent ${count} quick-message item(s) are included.`,
    last: 'End of recent quick-message context.',
  })

function contextBlock(
  resume: ContextResume | undefined,
  texts: { first: string[]; truncated: (count: number) => string; last: string },
): string {
  const messages = normalizeContextResumeMessages(resume?.messages)
  if (messages.length === 0) return ''
  const previousThread = normalizeContextResumeString(resume?.previousThreadId, 200)
  const total = Number.isFinite(resume?.totalMessages) ? Number(resume?.totalMessages) : 0
  return [
    ...texts.first,
    ...(previousThread ? [`Previous Codex thread id: ${previousThread}`] : []),
    ...(resume?.truncated === true || total > messages.length ? [texts.truncated(messages.length)] : []),
    '',
    ...messages.map(messageEntry),
    '',
    texts.last,
  ].join('\n')
}

const messageEntry = ({ role, author, createdAtIso, body }: ContextResumeMessage, index: number): string =>
  `[${index + 1}] ${role}${author && ` by ${author}`}${createdAtIso && ` @ ${createdAtIso}`}:\n${body}`
