interface RendererTask {
  /** Identifies a function that is scheduled to run later (not a task of the user). Scheduling another function
   * with the same key replaces the waiting one. */
  key: string
  task: () => void
  delayMs?: number
  /** What to wait for after the delay: the next frame, or an idle moment of the page. Without a value, the function
   * runs right after the delay. */
  runWhen?: 'frame' | 'idle'
}

const MAX_IDLE_WAIT_MS = 1000

/** Scheduled functions that have not run yet, by key. `cancel` stops the timer or frame request that a function is
 * waiting for. */
const pendingTasks = new Map<string, { task: () => void; cancel: () => void }>()

export function scheduleRendererTask({ key, task, delayMs = 0, runWhen }: RendererTask): void {
  cancelRendererTask(key)
  const pending = { task, cancel: () => {} }
  pendingTasks.set(key, pending)
  const release = () => {
    pending.cancel = waitForTurn(runWhen, delayMs, () => runTask(key))
  }
  if (delayMs > 0) pending.cancel = waitFor(delayMs, release)
  else release()
}

export function cancelRendererTask(key: string): void {
  pendingTasks.get(key)?.cancel()
  pendingTasks.delete(key)
}

/** Cancels every scheduled function whose key begins with the prefix. Without a prefix, cancels all of them. */
export function cancelRendererTasks(prefix = ''): void {
  for (const key of [...pendingTasks.keys()]) if (key.startsWith(prefix)) cancelRendererTask(key)
}

/** Deletes the entry before running the scheduled function, so that the function can schedule a new one with the
 * same key. */
function runTask(key: string): void {
  const pending = pendingTasks.get(key)
  pendingTasks.delete(key)
  pending?.task()
}

function waitForTurn(runWhen: RendererTask['runWhen'], delayMs: number, run: () => void): () => void {
  if (runWhen === 'frame') {
    const frame = requestAnimationFrame(run)
    return () => cancelAnimationFrame(frame)
  }
  if (runWhen === 'idle' && typeof requestIdleCallback === 'function') {
    const request = requestIdleCallback(run, { timeout: Math.max(MAX_IDLE_WAIT_MS, delayMs) })
    return () => cancelIdleCallback(request)
  }
  return waitFor(0, run)
}

function waitFor(delayMs: number, run: () => void): () => void {
  const timer = setTimeout(run, delayMs)
  return () => clearTimeout(timer)
}
