interface QuitHook {
  /** Asks the operation or process to end. Resolves when it has ended. */
  end: () => Promise<void>
  /** Ends the operation or process immediately. */
  force: () => void
  /** True for an operation that must never be forced to end, however long it takes, such as writing a file. */
  mustFinish?: boolean
}

const gracePeriodMs = 2000
const open = new Set<QuitHook>()
let quitting: 'politely' | 'by force' | undefined

/** Registers an operation or a process that must end before the application exits. Returns a function to call when the
 * operation or process has ended by itself. */
export function endOnQuit(hook: QuitHook): () => void {
  open.add(hook)
  if (hook.mustFinish) return () => void open.delete(hook)
  // If the application is already shutting down, end the new operation or process at once.
  if (quitting === 'politely') void endGracefully(hook)
  if (quitting === 'by force') force(hook)
  return () => {
    open.delete(hook)
  }
}

/** Ends all registered operations and processes at the same time. Those that are still running after about two seconds
 * are forced to end. Only those with `mustFinish` get as much time as they need. */
export async function runQuitHooks(): Promise<void> {
  quitting = 'politely'
  const ended = finishRequiredHooks()
  let timer: NodeJS.Timeout | undefined
  await Promise.race([
    Promise.all(openHooks(false).map(endGracefully)),
    new Promise((done) => {
      timer = setTimeout(done, gracePeriodMs)
    }),
  ])
  clearTimeout(timer)
  quitting = 'by force'
  for (const hook of openHooks(false)) force(hook)
  await ended
  // Operations that have just ended may have started to save something, so wait for that, too.
  await finishRequiredHooks()
}

const openHooks = (mustFinish: boolean) => [...open].filter((hook) => Boolean(hook.mustFinish) === mustFinish)

async function finishRequiredHooks(): Promise<void> {
  while (openHooks(true).length > 0) await Promise.all(openHooks(true).map(endGracefully))
}

async function endGracefully(hook: QuitHook): Promise<void> {
  try {
    await hook.end()
    open.delete(hook)
  } catch {}
}

function force(hook: QuitHook): void {
  open.delete(hook)
  try {
    hook.force()
  } catch {}
}
