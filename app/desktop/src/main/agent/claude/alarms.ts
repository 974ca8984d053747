import { asString, type Fields } from '../turn/fields.ts'

/** Tracks when the agent will start by itself, based on the results of its tools. */
export class Alarms {
  readonly #due = new Map<string, number>()

  /** True if an alarm is pending. An alarm that has gone off no longer counts, unless it recurs. */
  get areSet(): boolean {
    return [...this.#due.values()].some((at) => at > Date.now())
  }

  update({ scheduledFor, id, humanSchedule, recurring, nextFireAt }: Fields): void {
    // There is at most one wake-up, and 0 cancels it.
    if (typeof scheduledFor === 'number') this.#due.set('wakeup', scheduledFor)
    const job = asString(id)
    if (!job) return
    const isOnce = recurring === false && typeof nextFireAt === 'number'
    if (humanSchedule) this.#due.set(job, isOnce ? nextFireAt : Number.POSITIVE_INFINITY)
    else this.#due.delete(job)
  }
}
