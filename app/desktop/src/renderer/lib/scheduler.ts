interface RendererTask {
  /** A new task replaces the pending one with the same key. */
  key: string
  task: () => void
  delayMs?: number
  /** When to run after the delay: in the next frame, when the page is idle, or at once (default). */
  runWhen?: 'frame' | 'idle'
}

const MAX_IDLE_WAIT_MS = 1000

/** Pending tasks by key. `cancel` ends the current wait of a task. */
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

/** Cancels every task whose key begins with the prefix, or every task if there is no prefix. */
export function cancelRendererTasks(prefix = ''): void {
  for (const key of [...pendingTasks.keys()]) if (key.startsWith(prefix)) cancelRendererTask(key)
}

/** Deletes the task before running it, so that it can schedule a new one with the same key. */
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
