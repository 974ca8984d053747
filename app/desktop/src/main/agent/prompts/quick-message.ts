import type { ContextResume } from '@quillmere/domain/agent-turn'
import type { ImageGenerationRoute } from '@quillmere/domain/selection'
import { responseFormatPrompt, workProgressPrompt } from './answer-rules.ts'
import { buildQuickMessageContextPrompt } from './context-resume.ts'
import { buildAgentImageGenerationPrompt } from './image-generation.ts'

/** The whole text of a quick message; it is sent as it stands. */
export function buildQuickMessagePrompt(input: {
  userText: string
  workspaceRules: string
  imageGeneration: ImageGenerationRoute
  contextResume?: ContextResume
}): string {
  const context = buildQuickMessageContextPrompt(input.contextResume)
  return [
    'You are running inside Quillmere desktop as the Quick Messages assistant.',
    '',
    'Business context:',
    '- This is a lightweight chat surface, not a task-scoped coding worktree.',
    '- Help with drafting, explanation, planning, summarization, translation, and lightweight analysis.',
    '- Keep answers direct and useful for chat. Do not describe internal runtime progress unless the user asks.',
    '',
    'Workspace rules:',
    input.workspaceRules,
    '- Mention created file paths only when they matter to the user.',
    '- Do not modify Quillmere project worktrees unless the user explicitly asks and provides a path.',
    '',
    buildAgentImageGenerationPrompt(input.imageGeneration),
    responseFormatPrompt,
    workProgressPrompt,
    ...(context ? [context] : []),
    '',
    'User message:',
    ...(input.userText ? [input.userText] : []),
  ].join('\n')
}
