interface AgentStep {
  /** The name of the step in the turn's progress. */
  words: string
  /** True if the step runs a program, which may outlive the turn. */
  isCommand?: true
  changesFiles?: true
}

/** The steps of an agent in a turn, by the item type in the agent's notifications. For an unknown item type, the
 * progress shows the type itself. */
export const agentSteps: ReadonlyMap<unknown, AgentStep> = new Map<unknown, AgentStep>([
  ['commandExecution', { words: 'command', isCommand: true, changesFiles: true }],
  ['fileChange', { words: 'file changes', changesFiles: true }],
  ['mcpToolCall', { words: 'tool call' }],
  ['webSearch', { words: 'web search' }],
  ['agentMessage', { words: 'agent response' }],
])
