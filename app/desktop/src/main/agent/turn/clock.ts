/** The timers of a running turn: a notice every half minute, a report when the agent has been silent for long, and
 * neither for the time in which the computer slept. */

const turnWaitNoticeIntervalMs = 30_000
const turnIdleTimeoutMs = 600_000
const sleepDriftGraceMs = 10_000
/** A tick that comes this much later than asked for tells that the computer slept. */
const maxTickMs = 5000

export interface TurnIdleTime {
  /** Whole seconds since the last sign of life. */
  idleSeconds: number
  /** Whole seconds since the turn began. */
  elapsedSeconds: number
  /** Until the turn counts as stalled; 0 once it does. */
  remainingSeconds: number
  /** How many notices there have been, this one included. */
  noticeCount: number
}

export interface TurnClock {
  /** Wall-clock times in epoch milliseconds. */
  readonly startedAt: number
  readonly lastActivityAt: number
  readonly lastActivityReason: string
  /** The agent gave a sign of life. Reasons are shown to the user: no secrets in them. */
  active(reason: string): void
  /** Nothing is reported any more. */
  stop(): void
}

export function startTurnClock(options: {
  reason: string
  /** Every half minute of the turn, whatever the agent does. */
  onWait: (idleTime: TurnIdleTime) => void
  /** Once for each silence of ten minutes. */
  onStalled: (idleTime: TurnIdleTime) => void
  /** The computer slept; that counts as a sign of life. */
  onWake?: (sleepDriftMs: number) => void
}): TurnClock {
  const startedAt = Date.now()
  const begun = monotonic()
  let activeSince = begun
  let noticeSince = begun
  let noticeCount = 0
  let stalled = false
  let timer: NodeJS.Timeout | undefined

  const active = (reason: string) => {
    clock.lastActivityAt = Date.now()
    clock.lastActivityReason = reason
    activeSince = monotonic()
    stalled = false
  }
  const idleTime = (now: number): TurnIdleTime => ({
    idleSeconds: Math.round((now - activeSince) / 1000),
    elapsedSeconds: Math.round((now - begun) / 1000),
    remainingSeconds: Math.max(0, Math.ceil((turnIdleTimeoutMs - (now - activeSince)) / 1000)),
    noticeCount,
  })
  const tick = (sleptMs: number) => {
    if (sleptMs > sleepDriftGraceMs) {
      active(`wake after sleep:${clock.lastActivityReason.replace(/^(wake after sleep:)+/, '')}`)
      noticeSince = monotonic()
      options.onWake?.(sleptMs)
      return
    }
    const now = monotonic()
    if (!stalled && now - activeSince >= turnIdleTimeoutMs) {
      stalled = true
      options.onStalled(idleTime(now))
    }
    if (timer && now - noticeSince >= turnWaitNoticeIntervalMs) {
      noticeSince = now
      noticeCount++
      options.onWait(idleTime(now))
    }
  }
  const arm = () => {
    const now = monotonic()
    const nextNotice = noticeSince + turnWaitNoticeIntervalMs - now
    const nextStall = stalled ? Number.POSITIVE_INFINITY : activeSince + turnIdleTimeoutMs - now
    const delay = Math.max(1, Math.ceil(Math.min(maxTickMs, nextNotice, nextStall)))
    const lateness = latenessOf(delay)
    timer = setTimeout(() => {
      tick(lateness())
      if (timer) arm()
    }, delay)
  }
  const stop = () => {
    clearTimeout(timer)
    timer = undefined
  }
  // Plain fields: V8 keeps an object with getters of its own, and the whole turn with it, until it cleans up everything.
  const clock = { startedAt, lastActivityAt: startedAt, lastActivityReason: options.reason, active, stop }
  arm()
  return clock
}

const monotonic = () => performance.now()

/** How much later than planned a moment comes. Whether the monotonic clock goes on during sleep differs between
 * systems, and the wall clock can be set back: the larger of the two tells. */
function latenessOf(delayMs: number): () => number {
  const wall = Date.now()
  const steady = monotonic()
  return () => Math.max(0, Date.now() - wall - delayMs, monotonic() - steady - delayMs)
}
