import { run } from '../../workspace/process.ts'

/** Agents start every command as a process group of its own. When an agent is killed, its commands work on, without a
 * parent by which they could be found. So their groups are noted while it lives. On Windows the job that holds
 * the agent ends them. */
export class CommandGroups {
  readonly #groups = new Set<number>()
  /** Whether any command is running. Without one, the noted numbers may be given out again. */
  readonly #busy: () => boolean

  constructor(busy: () => boolean) {
    this.#busy = busy
  }

  /** Notes what an agent's process has started. */
  async note(pid: number | undefined): Promise<void> {
    if (pid === undefined || process.platform === 'win32') return
    const { stdout } = await run('ps', ['-axo', 'ppid=,pgid=']).catch(() => ({ stdout: '' }))
    this.#groups.clear()
    for (const line of stdout.split('\n')) {
      const [parent, group] = line.trim().split(/\s+/).map(Number)
      if (parent === pid && group && group !== pid) this.#groups.add(group)
    }
  }

  kill(): void {
    const groups = this.#busy() ? [...this.#groups] : []
    this.#groups.clear()
    for (const group of groups) {
      try {
        process.kill(-group, 'SIGKILL')
      } catch {}
    }
  }
}
