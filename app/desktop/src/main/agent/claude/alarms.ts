import { asString, type Fields } from '../turn/fields.ts'

/** When the agent is to wake itself, by what its tools answer. */
export class Alarms {
  readonly #due = new Map<string, number>()

  /** One that has gone off counts no more, unless it comes again. */
  get areSet(): boolean {
    return [...this.#due.values()].some((at) => at > Date.now())
  }

  update({ scheduledFor, id, humanSchedule, recurring, nextFireAt }: Fields): void {
    // There is one of these at most, and 0 takes it back.
    if (typeof scheduledFor === 'number') this.#due.set('wakeup', scheduledFor)
    const job = asString(id)
    if (!job) return
    const isOnce = recurring === false && typeof nextFireAt === 'number'
    if (humanSchedule) this.#due.set(job, isOnce ? nextFireAt : Number.POSITIVE_INFINITY)
    else this.#due.delete(job)
  }
}
