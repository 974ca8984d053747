import { type AgentRun, isAgentRunTerminal } from '@quillmere/domain/agent-turn'
import { JsonRpcTimeout, type RequestOptions } from './rpc.ts'
import type { CodexWork } from './work.ts'

const interruptLimitMs = 5000
const cleanLimitMs = 2000
/** From the start of a command to its "item/started"; measured up to 150 ms. */
const latestReportMs = 400
/** From the order to work until "turn/started"; measured up to 200 ms, more under load. */
export const slowestTurnStartMs = 2000

interface RunningTurn {
  threadId: string
  turnId: string
}

interface Interruption {
  request: (method: string, params: unknown, options: RequestOptions) => Promise<unknown>
  work: CodexWork
  /** The main agent's turn, also when it has not begun yet. */
  root?: RunningTurn
  /** The agents of the turn as they are now. */
  agents: () => AgentRun[]
  log: (level: 'info' | 'warn', event: string, details: Record<string, unknown>) => void
}

/** Stops every agent of a turn and all its commands. Answers false when that cannot be made sure: then only the end
 * of the process stops them. Fails when Codex refuses. */
export async function interruptAgents(options: Interruption): Promise<boolean> {
  const { log } = options
  const stopped = new Map<string, string>()
  let alreadyInactiveCount = 0
  try {
    for (;;) {
      const targets = unfinishedTurns(options).filter(({ turnId }) => !stopped.has(turnId))
      if (targets.length === 0) {
        if (!(await anotherOneBegins(options, stopped))) break
        continue
      }
      for (const { threadId, turnId } of targets) stopped.set(turnId, threadId)
      const answers = await Promise.allSettled(targets.map((target) => interruptTurn(options, target)))
      const refused = answers.find((answer) => answer.status === 'rejected')
      if (refused) throw refused.reason
      alreadyInactiveCount += answers.filter(
        (answer) => answer.status === 'fulfilled' && !answer.value,
      ).length
    }
  } catch (error) {
    if (!(error instanceof JsonRpcTimeout || error instanceof NeverBegun)) throw error
    log('warn', 'turn_interrupt_unanswered', { targetCount: stopped.size, error: error.message })
    return false
  }
  if (alreadyInactiveCount > 0)
    log('info', 'turn_interrupt_already_inactive', { targetCount: stopped.size, alreadyInactiveCount })
  return endCommands(options, new Set(stopped.values()))
}

function unfinishedTurns({ work, root, agents }: Interruption): RunningTurn[] {
  const turns = new Map([...work.turns].map(([threadId, turnId]) => [turnId, threadId]))
  for (const { threadId, turnId, status } of agents())
    if (threadId && turnId && !isAgentRunTerminal(status)) turns.set(turnId, threadId)
  if (turns.size === 0 && root) turns.set(root.turnId, root.threadId)
  return [...turns]
    .map(([turnId, threadId]) => ({ threadId, turnId }))
    .filter(({ threadId, turnId }) => !work.hasEnded(threadId, turnId))
}

/** An agent that was just told to work begins also when the one that told it has been stopped. */
async function anotherOneBegins(options: Interruption, stopped: Map<string, string>): Promise<boolean> {
  const { work, agents } = options
  const told = agents()
    .filter(mayBeginYet)
    .map((agent) => agent.updatedAt)
  if (told.length === 0) return false
  const begun = () => [...work.turns.values()].some((turnId) => !stopped.has(turnId))
  return work.until(begun, Math.max(...told) + slowestTurnStartMs - Date.now())
}

export const mayBeginYet = (agent: AgentRun): boolean =>
  agent.role === 'subagent' &&
  agent.status === 'starting' &&
  Date.now() - agent.updatedAt < slowestTurnStartMs

class NeverBegun extends Error {}

/** Answers whether the turn was running. */
async function interruptTurn({ request, work }: Interruption, turn: RunningTurn): Promise<boolean> {
  const interrupt = async () => {
    try {
      await request('turn/interrupt', turn, { timeoutMs: interruptLimitMs })
      return true
    } catch (error) {
      if (isCodexTurnAlreadyInactiveError(error)) return false
      throw error
    }
  }
  const hasBegun = () => work.lastTurn(turn.threadId) === turn.turnId
  const early = !hasBegun()
  if (await interrupt()) return true
  if (!early) return false
  // Not yet active, in truth: the turn is about to begin, and would run on.
  const begun = await work.until(hasBegun, slowestTurnStartMs)
  if (await interrupt()) return true
  if (!begun) throw new NeverBegun('The turn neither began nor ended.')
  return false
}

const isCodexTurnAlreadyInactiveError = (error: unknown): boolean =>
  error instanceof Error && /no active turn to interrupt/i.test(error.message)

/** An interrupt leaves the shell commands running. One that has just begun can only be ended once it is reported. */
async function endCommands({ request, work }: Interruption, threadIds: Set<string>): Promise<boolean> {
  do {
    for (const threadId of work.commands.values()) threadIds.add(threadId)
    const cleaned = await Promise.allSettled(
      [...threadIds].map((threadId) =>
        request('thread/backgroundTerminals/clean', { threadId }, { timeoutMs: cleanLimitMs }),
      ),
    )
    if (work.commands.size > 0 && cleaned.some(({ status }) => status === 'rejected')) return false
    if (!(await work.until(() => work.commands.size === 0, cleanLimitMs))) return false
  } while (await work.until(() => work.commands.size > 0, latestReportMs))
  return true
}
