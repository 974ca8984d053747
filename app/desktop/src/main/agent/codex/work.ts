import { type AgentRun, isAgentRunTerminal } from '@quillmere/domain/agent-turn'
import { fields, text } from '../turn/fields.ts'

/** From the order to work until "turn/started"; measured up to 200 ms, more under load. */
export const slowestTurnStartMs = 2000

/** What one Codex process is busy with, by its own messages and whoever asked for it. A turn that is over for us may
 * still have agents and commands at work in there. */
export class CodexWork {
  /** The running turn of each thread. */
  readonly turns = new Map<string, string>()
  /** Threads of the commands that have not ended, by item id. A command can outlive its turn. */
  readonly commands = new Map<string, string>()
  readonly #lastTurns = new Map<string, string>()
  readonly #waiting = new Set<() => void>()

  /** Tells what a message shows to have begun. */
  follow(method: string, params: unknown): 'turn' | 'command' | undefined {
    const message = fields(params)
    const threadId = text(message.threadId)
    if (!threadId) return undefined
    const begun = this.#follow(method, threadId, message)
    this.#tell()
    return begun
  }

  #follow(
    method: string,
    threadId: string,
    message: Record<string, unknown>,
  ): 'turn' | 'command' | undefined {
    const turnId = text(fields(message.turn).id) ?? text(message.turnId)
    const item = fields(message.item)
    if (method === 'turn/started' && turnId) {
      this.turns.set(threadId, turnId)
      this.#lastTurns.set(threadId, turnId)
      return 'turn'
    }
    if (method === 'turn/completed') this.endTurn(threadId, turnId)
    if (item.type !== 'commandExecution' || typeof item.id !== 'string') return undefined
    if (method === 'item/completed') this.commands.delete(item.id)
    if (method !== 'item/started') return undefined
    this.commands.set(item.id, threadId)
    return 'command'
  }

  get isIdle(): boolean {
    return this.turns.size === 0 && this.commands.size === 0
  }

  /** The process is gone, and everything with it. */
  clear(): void {
    this.turns.clear()
    this.commands.clear()
    this.#tell()
  }

  endTurn(threadId: string, turnId: string | undefined): void {
    if (this.turns.get(threadId) === turnId) this.turns.delete(threadId)
  }

  /** The last turn that began in a thread. */
  lastTurn(threadId: string): string | undefined {
    return this.#lastTurns.get(threadId)
  }

  hasEnded(threadId: string, turnId: string): boolean {
    return this.#lastTurns.get(threadId) === turnId && this.turns.get(threadId) !== turnId
  }

  /** Whether a collaborator that was just spoken to may still begin a turn. */
  mayBeginYet({ role, status, threadId, updatedAt }: AgentRun): boolean {
    const idle = role === 'subagent' && !isAgentRunTerminal(status) && !this.turns.has(threadId ?? '')
    return idle && Date.now() - updatedAt < slowestTurnStartMs
  }

  /** Waits until something holds, and answers whether it did in time. */
  until(holds: () => boolean, limitMs: number): Promise<boolean> {
    if (holds()) return Promise.resolve(true)
    return new Promise((resolve) => {
      const end = (result: boolean) => {
        clearTimeout(timer)
        this.#waiting.delete(check)
        resolve(result)
      }
      const check = () => {
        if (holds()) end(true)
      }
      const timer = setTimeout(() => end(holds()), limitMs)
      this.#waiting.add(check)
    })
  }

  #tell(): void {
    for (const check of [...this.#waiting]) check()
  }
}
