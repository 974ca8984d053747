interface RendererTask {
  /** A job replaces the one that waits under the same key. */
  key: string
  task: () => void
  delayMs?: number
  /** After the delay: in the next frame, when the page is idle, or (without it) at once. */
  runWhen?: 'frame' | 'idle'
}

const MAX_IDLE_WAIT_MS = 1000

/** For each key how to cancel the step that its job waits for. */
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

/** Cancels every job whose key begins so; without a prefix every job. */
export function cancelRendererTasks(prefix = ''): void {
  for (const key of [...pendingTasks.keys()]) if (key.startsWith(prefix)) cancelRendererTask(key)
}

/** Forgets the job before it runs, so that it may file a new one under its own key. */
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
