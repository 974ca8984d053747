import type { ContextResume } from '@quillmere/domain/agent-turn'
import type { QuickMessage } from '@quillmere/domain/cloud-records'
import { createContextResume } from '@quillmere/domain/context-resume'
import type { AgentSelection } from '@quillmere/domain/selection'
import type { ImageAttachment } from '@quillmere/domain/shell-records'
import { formatContextResumeMessageBody } from '../app/turns/context-resume.ts'
import { IMAGES_ONLY } from '../app/turns/queue-rules.ts'
import { buildTaskRuntimePrompt } from '../workspace/task-prompts.ts'
import { createRequestId, type QueuedQuickMessageRequest } from './records.ts'

interface Input {
  conversationId: string
  body: string
  attachments: ImageAttachment[]
  model: string
  thinkingLevel: string
  selection: AgentSelection
}

export function prepareQuickMessageRequest(input: Input): QueuedQuickMessageRequest {
  const text = input.body.trim()
  return {
    ...input,
    id: createRequestId(),
    body: text || IMAGES_ONLY,
    runtimePrompt: buildTaskRuntimePrompt(text, input.attachments, 'quick message'),
    createdAt: new Date().toISOString(),
  }
}

/** What was said before, for an agent that may not know it. */
export const buildContextResume = (
  previousThreadId: string | undefined,
  messages: readonly QuickMessage[],
): ContextResume | undefined =>
  createContextResume(
    messages.map(({ role, author, createdAtIso, ...message }) => ({
      role,
      author,
      createdAtIso,
      body: formatContextResumeMessageBody(message),
    })),
    previousThreadId,
  )
