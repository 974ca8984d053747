import type {
  AgentProgressEvent,
  AgentTaskTurnRequest,
  AgentTurnCancelResult,
  AgentTurnResult,
  AgentTurnStatus,
  AssistantDelta,
} from '@quillmere/domain/agent-turn'
import type { DesktopBridge } from '../../../../bridge/contract.ts'
import { TurnSlots } from '../../../../main/agent/service/turn-slots.ts'

type Listener<Event> = (event: Event) => void
const never = { subscribe: () => () => {} }

/** A turn that does what the test says. Its words reach the page as the bridge brings them: all before the result. */
export interface ScriptedTurn {
  request: AgentTaskTurnRequest
  turnId: string
  line(message: string, more?: Partial<AgentProgressEvent>): void
  say(delta: string): void
  end(result?: Partial<AgentTurnResult>): void
}

/** Agents that a test leads, behind the main process's own rule of one turn for each task. */
export function scriptAgents(bridge: DesktopBridge, events: string[]) {
  const slots = new TurnSlots()
  const turns: ScriptedTurn[] = []
  const progress = new Set<Listener<AgentProgressEvent>>()
  const deltas = new Set<Listener<AssistantDelta>>()
  const subscribe =
    <Event>(listeners: Set<Listener<Event>>) =>
    (listener: Listener<Event>) => {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    }
  const control = {
    /** Replaces the next answers to a stop. */
    stop: undefined as (() => Promise<AgentTurnCancelResult>) | undefined,
    lastTerminal: undefined as AgentTurnStatus['lastTerminalRuntime'],
    /** Results get lost on their way. */
    loseResults: false,
    /** The page is loaded anew: nothing that it waited for arrives any more. */
    reload() {
      world++
      progress.clear()
      deltas.clear()
    },
  }
  let world = 0
  const missed = new Map<string, AgentTurnResult>()

  async function startCodexPhase0(request: AgentTaskTurnRequest): Promise<AgentTurnResult> {
    const key = `${request.userId}:${request.id}`
    const base = { cwd: request.worktreePath, model: request.model, events: [] }
    const slot = slots.take(key, { threadId: request.threadId })
    if (!slot) {
      events.push('refused')
      return { ok: false, ...base, error: 'A Codex turn is already running for this task' }
    }
    const threadId = request.threadId || `thread-${request.id}`
    const turnId = `turn-${turns.length + 1}`
    return slot.hold(async () => {
      if (slot.stopping) return { ok: false, ...base, error: 'Codex turn cancelled by user.' }
      let settle!: (result: AgentTurnResult) => void
      const ended = new Promise<AgentTurnResult>((resolve) => {
        settle = resolve
      })
      const end = (result: Partial<AgentTurnResult> = {}) =>
        settle({ ok: true, threadId, turnId, ...base, ...result })
      slot.uses({
        threadId,
        turnStatus: () => ({ ok: true, running: true, threadId, turnId }),
        cancelTurn: async () => {
          end({ ok: false, error: 'Codex turn cancelled by user.' })
          return { ok: true, stopped: true }
        },
      })
      events.push(`start ${request.prompt}`)
      turns.push({
        request,
        turnId,
        end,
        line: (message, more) => {
          for (const listener of progress)
            listener({ taskId: request.id, level: 'info', message, threadId, ...more })
        },
        say: (delta) => {
          for (const listener of deltas) listener({ taskId: request.id, threadId, delta })
        },
      })
      return ended
    })
  }

  bridge.agent = {
    async startCodexPhase0(request) {
      const asked = world
      const result = await startCodexPhase0(request)
      if (world === asked && !control.loseResults) return result
      if (!control.loseResults) missed.set(request.id, result)
      return new Promise(() => {})
    },
    async getCodexTurnStatus({ userId, taskId }) {
      const status = slots.holder(`${userId}:${taskId}`)?.status()
      if (status) return status
      const missedResult = missed.get(taskId)
      missed.delete(taskId)
      return { ok: true, running: false, lastTerminalRuntime: control.lastTerminal, missedResult }
    },
    async cancelCodexTurn({ userId, taskId }) {
      events.push('stop')
      if (control.stop) return control.stop()
      return slots.holder(`${userId}:${taskId}`)?.stop() ?? { ok: true, stopped: false }
    },
    onCodexPhase0Progress: subscribe(progress),
    onCodexAssistantDelta: subscribe(deltas),
    onAgentTurnRuntimeEvent: never.subscribe,
  } as Partial<DesktopBridge['agent']> as DesktopBridge['agent']

  return Object.assign(control, { turns })
}
