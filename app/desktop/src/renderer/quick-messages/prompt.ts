import type { AgentSelection } from '@quillmere/domain/selection'
import type { ImageAttachment } from '@quillmere/domain/shell-records'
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
