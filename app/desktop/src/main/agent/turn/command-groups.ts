import { setTimeout as pause } from 'node:timers/promises'
import { run } from '../../workspace/process.ts'

const firstPauseMs = 50

/** Agents start every command as a process group of its own. When an agent is killed, its commands work on, without a
 * parent by which they could be found. So their groups are noted while it lives. On Windows the job that holds
 * the agent ends them. */
export class CommandGroups {
  #groups: number[] = []
  /** Whether any command is running. Without one, the noted numbers may be given out again. */
  readonly #busy: () => boolean
  #looks = 0

  constructor(busy: () => boolean) {
    this.#busy = busy
  }

  /** An agent's process has told of a command. That may begin long after, behind a hook or on a busy machine. */
  async follow(pid: number | undefined): Promise<void> {
    if (pid === undefined || process.platform === 'win32') return
    const look = ++this.#looks
    for (let pauseMs = firstPauseMs; look === this.#looks && this.#busy(); pauseMs *= 1.25) {
      await this.#note(pid)
      await pause(pauseMs, undefined, { ref: false })
    }
  }

  async #note(pid: number): Promise<void> {
    const { stdout } = await run('ps', ['-axo', 'pid=,ppid=,pgid=,stat=']).catch(() => ({ stdout: '' }))
    const found = [...stdout.matchAll(/^ *(\d+) +(\d+) +(\d+) +(\w)/gm)].map(([, ...fields]) => fields)
    // One that has ended has lost its commands to another parent.
    if (!found.some(([own, , , state]) => Number(own) === pid && state !== 'Z')) return
    const groups = found.filter(([, parent]) => Number(parent) === pid).map(([, , group]) => Number(group))
    this.#groups = groups.filter((group) => group !== pid)
  }

  kill(): void {
    const groups = this.#busy() ? this.#groups : []
    this.#groups = []
    this.#looks++
    for (const group of groups) {
      try {
        process.kill(-group, 'SIGKILL')
      } catch {}
    }
  }
}
