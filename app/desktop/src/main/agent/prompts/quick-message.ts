import type { AgentPrompt, SessionRuntime } from '../session-records.ts'
import { responseFormatPrompt, workProgressPrompt } from './answer-rules.ts'
import { buildAgentImageGenerationPrompt } from './image-generation.ts'
import { joinPrompt } from './prompt-parts.ts'

/** Returns the prompt for a quick message, with Quillmere's instructions for such chats. */
export function buildQuickMessagePrompt(input: {
  userText: string
  workspaceRules: string
  runtime: Pick<SessionRuntime, 'provider' | 'imageGeneration'>
  /** Earlier messages of the conversation that the agent doesn't know. */
  context?: string
}): AgentPrompt {
  const { userText: text, runtime, context = '' } = input
  const rules = [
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
    buildAgentImageGenerationPrompt(runtime.imageGeneration),
    responseFormatPrompt,
    workProgressPrompt,
  ].join('\n')
  return joinPrompt({ rules, context, text }, { ...runtime, heading: 'User message:' })
}
