export const taskAgentStatuses = ['idle', 'connected', 'working'] as const

/** State of the agent in one task, stored on this machine. Each task has one such record, called its session. */
export interface TaskAgentSession {
  taskId: string
  sessionId: string
  status: (typeof taskAgentStatuses)[number]
  /**
   * ID of the turn that the agent started without a prompt, for example when a background command has finished. Set
   * while that turn runs.
   */
  ownTurn?: string
  /** Set while the cloud lacks some messages of the conversation. */
  unsent?: true
  createdAt: string
  updatedAt: string
}

export function newSession(taskId: string): TaskAgentSession {
  const now = new Date()
  const random = Math.random().toString(36).slice(2, 8)
  return {
    taskId,
    sessionId: `local-${taskId}-${now.getTime().toString(36)}-${random}`,
    status: 'idle',
    createdAt: now.toISOString(),
    updatedAt: now.toISOString(),
  }
}

/** Returns the session with the changes, or the same object if nothing changes. */
export function changeSession(
  session: TaskAgentSession,
  changes: Partial<Pick<TaskAgentSession, 'status' | 'ownTurn' | 'unsent'>>,
): TaskAgentSession {
  const { status, ownTurn, unsent } = { ...session, ...changes }
  return status === session.status && ownTurn === session.ownTurn && unsent === session.unsent
    ? session
    : { ...session, status, ownTurn, unsent, updatedAt: new Date().toISOString() }
}
