/** Timers of a running turn: a notice every half minute, and a report when the agent has been idle for long. Neither
 * counts the time during which the computer was asleep. */

const turnWaitNoticeIntervalMs = 30_000
const turnIdleTimeoutMs = 600_000
const sleepDriftGraceMs = 10_000
/** Maximum time between two ticks. If a tick is more than `sleepDriftGraceMs` late, the computer was asleep. */
const maxTickMs = 5000

export interface TurnIdleTime {
  /** Whole seconds since the last activity. */
  idleSeconds: number
  /** Whole seconds since the turn began. */
  elapsedSeconds: number
  /** Seconds until the turn counts as stalled; 0 once it does. */
  remainingSeconds: number
  /** Number of notices so far, including this one. */
  noticeCount: number
}

export interface TurnClock {
  /** Wall-clock times in epoch milliseconds. */
  readonly startedAt: number
  readonly lastActivityAt: number
  readonly lastActivityReason: string
  /** Records that the agent is active. The reason is shown to the user, so it must contain no secrets. */
  active(reason: string): void
  /** Stops all reports. */
  stop(): void
}

export function startTurnClock(options: {
  reason: string
  /** Called every half minute of the turn, regardless of the agent's activity. */
  onWait: (idleTime: TurnIdleTime) => void
  /** Called once for each idle time of ten minutes. */
  onStalled: (idleTime: TurnIdleTime) => void
  /** Called after the computer was asleep. Waking up counts as activity. */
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
  // Use plain fields. V8 keeps an object that has its own getters, and the whole turn with it, until the next full
  // garbage collection.
  const clock = { startedAt, lastActivityAt: startedAt, lastActivityReason: options.reason, active, stop }
  arm()
  return clock
}

const monotonic = () => performance.now()

/** Returns a function that tells how many milliseconds later than planned it is called. Some systems stop the
 * monotonic clock during sleep, and the wall clock can be set back, so the larger difference counts. */
function latenessOf(delayMs: number): () => number {
  const wall = Date.now()
  const steady = monotonic()
  return () => Math.max(0, Date.now() - wall - delayMs, monotonic() - steady - delayMs)
}
