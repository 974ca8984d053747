import { CommandGroups } from '../turn/command-groups.ts'
import { fields, list, text } from '../turn/fields.ts'

/** A command has begun this long after the CLI has told of it. */
const beginMs = 200

/** The shell commands of one CLI process. It ends them with itself, unless it is killed. */
export class ClaudeCommands {
  readonly #pid: number | undefined
  readonly #running = new Set<string>()
  readonly #groups = new CommandGroups(() => this.#running.size > 0)

  constructor(pid: number | undefined) {
    this.#pid = pid
  }

  follow(event: Record<string, unknown>): void {
    for (const part of list(fields(event.message).content).map(fields)) {
      const call = text(part.id)
      if (call && part.type === 'tool_use' && part.name === 'Bash') {
        this.#running.add(call)
        setTimeout(() => this.#note(), beginMs).unref()
      }
      if (part.type === 'tool_result') this.#running.delete(text(part.tool_use_id) ?? '')
    }
    // Some begin later, once they are allowed.
    if (event.subtype === 'task_started' || event.type === 'tool_progress') this.#note()
  }

  #note(): void {
    if (this.#running.size > 0) void this.#groups.note(this.#pid)
  }

  kill(): void {
    this.#groups.kill()
    this.#running.clear()
  }
}
