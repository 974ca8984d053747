import { type AgentRun, isAgentRunTerminal } from '@quillmere/domain/agent-turn'
import { JsonRpcTimeout, type RequestOptions } from './rpc.ts'
import { type CodexWork, slowestTurnStartMs } from './work.ts'

const interruptLimitMs = 5000
const cleanLimitMs = 2000
/** From the start of a command to its "item/started"; measured up to 165 ms. */
const latestReportMs = 400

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
  /** Threads by the turns that were stopped. */
  const stopped = new Map<string, string>()
  let alreadyInactiveCount = 0
  try {
    do {
      alreadyInactiveCount += await interruptTurns(options, stopped)
      if (!(await endCommands(options, new Set(stopped.values())))) return false
    } while (await somethingBegins(options, stopped))
  } catch (error) {
    if (!(error instanceof JsonRpcTimeout || error instanceof NeverBegun)) throw error
    log('warn', 'turn_interrupt_unanswered', { targetCount: stopped.size, error: error.message })
    return false
  }
  if (alreadyInactiveCount > 0)
    log('info', 'turn_interrupt_already_inactive', { targetCount: stopped.size, alreadyInactiveCount })
  return true
}

/** Answers how many of the turns were not running. */
async function interruptTurns(options: Interruption, stopped: Map<string, string>): Promise<number> {
  const { work } = options
  const targets = unfinishedTurns(options).filter(({ turnId }) => !stopped.has(turnId))
  for (const { threadId, turnId } of targets) stopped.set(turnId, threadId)
  const answers = await Promise.allSettled(targets.map((target) => interruptTurn(options, target)))
  const refused = answers.find((answer) => answer.status === 'rejected')
  if (refused) throw refused.reason
  for (const { threadId, turnId } of targets) work.endTurn(threadId, turnId)
  return answers.filter((answer) => answer.status === 'fulfilled' && !answer.value).length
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

/** What was ordered just before a stop may begin after it: a command, or a collaborator, which works on when the agent
 * that sent it has been stopped. */
function somethingBegins({ work, agents }: Interruption, stopped: Map<string, string>): Promise<boolean> {
  const begun = () =>
    work.commands.size > 0 || [...work.turns.values()].some((turnId) => !stopped.has(turnId))
  const waits = agents()
    .filter((agent) => work.mayBeginYet(agent))
    .map((agent) => agent.updatedAt + slowestTurnStartMs - Date.now())
  return work.until(begun, Math.max(latestReportMs, ...waits))
}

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

/** An interrupt leaves the shell commands running. */
async function endCommands({ request, work }: Interruption, threadIds: Set<string>): Promise<boolean> {
  const running = [...work.commands]
  for (const [, threadId] of running) threadIds.add(threadId)
  const cleaned = await Promise.allSettled(
    [...threadIds].map((threadId) =>
      request('thread/backgroundTerminals/clean', { threadId }, { timeoutMs: cleanLimitMs }),
    ),
  )
  const ended = () => !running.some(([id]) => work.commands.has(id))
  if (!ended() && cleaned.some(({ status }) => status === 'rejected')) return false
  return work.until(ended, cleanLimitMs)
}
