/** All sessions with agents, and the live ones that later turns can go on with. */
import { mustEnd } from '../../shell/quit.ts'
import { ClaudeCodeCliSession } from '../claude/session.ts'
import { CodexAppServerSession } from '../codex/session.ts'
import { prepareAgentLaunch } from '../runtime/launch.ts'
import type { AgentRuntimeSession, AgentSessionInput, SessionRuntime } from '../types.ts'

export type SessionInput = Omit<AgentSessionInput, 'prepareLaunch' | 'onEnded'>

/** By session key, from before their start until their end. One-shot work is not among them. */
const codexSessions = new Map<string, AgentRuntimeSession>()
const running = new Map<AgentRuntimeSession, SessionRuntime>()
let quitting = false

mustEnd({
  end: async () => {
    quitting = true
    await Promise.all([...running.keys()].map((session) => endSession(session, { cancelled: true })))
  },
  force: () => {
    for (const session of running.keys()) session.kill()
  },
})

/** A new session that has not started. Whoever makes one ends it with `endSession`. */
export function createAgentRuntimeSession(input: SessionInput): AgentRuntimeSession {
  if (quitting) throw new Error('Quillmere is quitting.')
  const whole: AgentSessionInput = {
    ...input,
    prepareLaunch: () => prepareAgentLaunch(input),
    onEnded: () => void endSession(session),
  }
  const Session =
    input.runtime.provider === 'local-claude-code' ? ClaudeCodeCliSession : CodexAppServerSession
  const session: AgentRuntimeSession = new Session(whole)
  running.set(session, input.runtime)
  return session
}

export const findSession = (key: string): AgentRuntimeSession | undefined => codexSessions.get(key)

/** Lets later turns find the session. */
export function keepSession(session: AgentRuntimeSession): void {
  codexSessions.set(session.key, session)
}

/** Nobody finds the session any more; settles when its processes are gone. May run twice. */
export async function endSession(session: AgentRuntimeSession, how?: { cancelled?: boolean }): Promise<void> {
  if (codexSessions.get(session.key) === session) codexSessions.delete(session.key)
  await session.dispose(how)
  running.delete(session)
}

/** Ends the conversations with a custom model that is deleted, a running turn included. */
export async function disposeCustomModelSessions(configId: string): Promise<void> {
  const sessions = [...codexSessions.values()].filter(
    (session) => running.get(session)?.customConfigId === configId,
  )
  await Promise.all(sessions.map((session) => endSession(session)))
}
