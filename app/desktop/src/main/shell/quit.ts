interface QuitHook {
  /** Asks the operation or process to end. Resolves when it has ended. */
  end: () => Promise<void>
  /** Ends the operation or process immediately. */
  force: () => void
  /** True for an operation that must never be forced to end, however long it takes, such as writing a file. */
  isPatient?: boolean
}

const politeMs = 2000
const open = new Set<QuitHook>()
let quitting: 'politely' | 'by force' | undefined

/** Registers an operation or a process that must end before the application exits. Returns a function to call when the
 * operation or process has ended by itself. */
export function endOnQuit(hook: QuitHook): () => void {
  open.add(hook)
  if (hook.isPatient) return () => void open.delete(hook)
  // If the application is already shutting down, end the new operation or process at once.
  if (quitting === 'politely') void politely(hook)
  if (quitting === 'by force') force(hook)
  return () => {
    open.delete(hook)
  }
}

/** Ends all registered operations and processes at the same time. Those that are still running after about two seconds
 * are forced to end. Only those with `isPatient` get as much time as they need. */
export async function runQuitHooks(): Promise<void> {
  quitting = 'politely'
  const ended = endPatiently()
  let timer: NodeJS.Timeout | undefined
  await Promise.race([
    Promise.all(openHooks(false).map(politely)),
    new Promise((done) => {
      timer = setTimeout(done, politeMs)
    }),
  ])
  clearTimeout(timer)
  quitting = 'by force'
  for (const hook of openHooks(false)) force(hook)
  await ended
  // Operations that have just ended may have started to save something, so wait for that, too.
  await endPatiently()
}

const openHooks = (isPatient: boolean) => [...open].filter((hook) => Boolean(hook.isPatient) === isPatient)

async function endPatiently(): Promise<void> {
  while (openHooks(true).length > 0) await Promise.all(openHooks(true).map(politely))
}

async function politely(hook: QuitHook): Promise<void> {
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
