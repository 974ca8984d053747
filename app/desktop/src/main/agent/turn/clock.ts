/** Runs the timers of a turn. Every half minute, the user gets a notice that the turn is still running. After ten
 * minutes without progress, the turn counts as stalled. Neither timer counts the time during which the computer was
 * asleep. */

const turnWaitNoticeIntervalMs = 30_000
const turnIdleTimeoutMs = 600_000
const sleepDriftGraceMs = 10_000
/** Maximum time between two checks of the timers. If a check runs more than `sleepDriftGraceMs` late, the computer was
 * asleep. */
const maxTickMs = 5000

export interface TurnIdleTime {
  /** Whole seconds since the last sign of work by the agent. */
  idleSeconds: number
  /** Whole seconds since the turn began. */
  elapsedSeconds: number
  /** Seconds until the turn counts as stalled; 0 if it is stalled. */
  remainingSeconds: number
  /** Number of "still waiting" notices in this turn so far, including the current one. */
  noticeCount: number
}

export interface TurnClock {
  /** Time at which the turn began, in epoch milliseconds. */
  readonly startedAt: number
  /** Time of the last sign of work by the agent, in epoch milliseconds. */
  readonly lastActivityAt: number
  readonly lastActivityReason: string
  /** Resets the idle time, because the agent has shown that it is working. `reason` is shown to the user, so it must
   * contain no secrets. */
  active(reason: string): void
  stop(): void
}

export function startTurnClock(options: {
  reason: string
  /** Called every half minute while the turn is running, even if the agent is making progress. */
  onWait: (idleTime: TurnIdleTime) => void
  /** Called when the agent has made no progress for ten minutes. Not called again until there was new progress. */
  onStalled: (idleTime: TurnIdleTime) => void
  /** Called after the computer was asleep. The idle time has then been reset. */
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
  // Use plain fields, not getters. V8 frees an object with getters of its own only at the next full garbage
  // collection, and this object refers to the whole turn.
  const clock = { startedAt, lastActivityAt: startedAt, lastActivityReason: options.reason, active, stop }
  arm()
  return clock
}

const monotonic = () => performance.now()

/** Returns a function to call after `delayMs`. The function returns how many milliseconds late the call is. It
 * compares two clocks and returns the larger difference: some systems stop the monotonic clock during sleep, and the
 * user can set the wall clock back. */
function latenessOf(delayMs: number): () => number {
  const wall = Date.now()
  const steady = monotonic()
  return () => Math.max(0, Date.now() - wall - delayMs, monotonic() - steady - delayMs)
}
