interface AgentStep {
  /** As the progress of a turn calls it. */
  words: string
  /** A program runs, and may outlive the turn. */
  isCommand?: true
  changesFiles?: true
}

/** What an agent does in a turn, by the type of the item that tells of it. All others only show their type. */
export const agentSteps: ReadonlyMap<unknown, AgentStep> = new Map<unknown, AgentStep>([
  ['commandExecution', { words: 'command', isCommand: true, changesFiles: true }],
  ['fileChange', { words: 'file changes', changesFiles: true }],
  ['mcpToolCall', { words: 'tool call' }],
  ['webSearch', { words: 'web search' }],
  ['agentMessage', { words: 'agent response' }],
])
