export const taskAgentStatuses = ['idle', 'connected', 'working'] as const

/** What this machine has to remember of a task's conversation. */
export interface TaskAgentSession {
  taskId: string
  sessionId: string
  status: (typeof taskAgentStatuses)[number]
  /** What its agent has begun by itself, while that lasts. No prompt tells of it. */
  ownTurn?: string
  /** The cloud lacks something of the conversation. */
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

/** The very same session when the changes alter nothing. */
export function changeSession(
  session: TaskAgentSession,
  changes: Partial<Pick<TaskAgentSession, 'status' | 'ownTurn' | 'unsent'>>,
): TaskAgentSession {
  const { status, ownTurn, unsent } = { ...session, ...changes }
  return status === session.status && ownTurn === session.ownTurn && unsent === session.unsent
    ? session
    : { ...session, status, ownTurn, unsent, updatedAt: new Date().toISOString() }
}
