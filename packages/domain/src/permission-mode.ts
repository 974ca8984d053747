export const agentPermissionModes = ['auto', 'full-access'] as const
export type AgentPermissionMode = (typeof agentPermissionModes)[number]
export const DEFAULT_AGENT_PERMISSION_MODE: AgentPermissionMode = 'full-access'
