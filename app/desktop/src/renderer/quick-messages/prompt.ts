import type { ContextResume } from '@quillmere/domain/agent-turn'
import type { QuickMessage } from '@quillmere/domain/cloud-records'
import { contextResumeMaxMessages, normalizeContextResumeMessages } from '@quillmere/domain/context-resume'
import type { AgentSelection } from '@quillmere/domain/selection'
import type { ImageAttachment } from '@quillmere/domain/shell-records'
import { resumeMessages } from '../turns/context-resume.ts'
import { IMAGES_ONLY } from '../turns/queue-rules.ts'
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

/** What was said before, for an agent that may not know it: the newest messages, each of them whole. */
export function buildContextResume(
  previousThreadId: string | undefined,
  conversation: readonly QuickMessage[],
): ContextResume {
  const candidates = resumeMessages(conversation).slice(-contextResumeMaxMessages)
  const messages = normalizeContextResumeMessages(candidates, false)
  return {
    previousThreadId,
    messages,
    truncated: messages.length < candidates.length,
    totalMessages: conversation.length,
    selectedMessages: messages.length,
    totalCharacters: messages.reduce((sum, { body }) => sum + body.length, 0),
  }
}
