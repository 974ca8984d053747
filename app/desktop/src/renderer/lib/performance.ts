import type { logRendererEvent } from './log.ts'

const DEFAULT_FLUSH_INTERVAL_MS = 15_000

const counters = new Map<string, number>()
const gauges = new Map<string, number | string | boolean>()
const longTasks = { count: 0, totalMs: 0, maxMs: 0 }

/** Adds to a named counter. The counters are written to the log at intervals and then start again at 0. */
export function recordRendererPerfCounter(name: string, amount = 1): void {
  if (name && Number.isFinite(amount) && amount > 0) counters.set(name, (counters.get(name) ?? 0) + amount)
}

/** Sets a named value for the log, such as the number of tasks in the list. The value stays until it is replaced.
 * Without a value, the name is removed. */
export function setRendererPerfGauge(name: string, value?: number | string | boolean | null): void {
  if (!name) return
  if (value === undefined || value === null) gauges.delete(name)
  else gauges.set(name, value)
}

/** Writes the page's counters and long tasks to the log: at most one entry per interval, and none if nothing was
 * counted. */
export function createRendererPerformanceDiagnostics(
  logEvent: typeof logRendererEvent,
  { flushIntervalMs = DEFAULT_FLUSH_INTERVAL_MS }: { flushIntervalMs?: number } = {},
) {
  let flushed = performance.now()
  let stopped = false
  const observer = observeLongTasks()
  const timer = setInterval(() => flush(), flushIntervalMs)

  function flush(reason = 'interval'): void {
    if (stopped && reason === 'interval') return
    if (!counters.size && !longTasks.count && reason !== 'stop') return
    const now = performance.now()
    logEvent('debug', 'performance.renderer', 'perf_counters_flushed', {
      reason,
      windowMs: Math.round(now - flushed),
      counters: Object.fromEntries(counters),
      gauges: Object.fromEntries(gauges),
      longTasks: {
        count: longTasks.count,
        totalMs: Math.round(longTasks.totalMs),
        maxMs: Math.round(longTasks.maxMs),
      },
    })
    counters.clear()
    Object.assign(longTasks, { count: 0, totalMs: 0, maxMs: 0 })
    flushed = now
  }

  function stop(): void {
    if (stopped) return
    stopped = true
    clearInterval(timer)
    observer?.disconnect()
    flush('stop')
  }

  return { flush, stop }
}

function observeLongTasks(): PerformanceObserver | undefined {
  if (typeof PerformanceObserver === 'undefined') return
  if (!PerformanceObserver.supportedEntryTypes.includes('longtask')) return
  const observer = new PerformanceObserver((list) => {
    for (const { duration } of list.getEntries()) {
      longTasks.count++
      longTasks.totalMs += duration
      longTasks.maxMs = Math.max(longTasks.maxMs, duration)
    }
  })
  observer.observe({ type: 'longtask' })
  return observer
}
