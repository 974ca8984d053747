interface QuitHook {
  /** Ends the work politely; resolves when it is gone. */
  end: () => Promise<void>
  /** Ends it at once. */
  force: () => void
  /** It must not be cut off, however long it takes. */
  isPatient?: boolean
}

const politeMs = 2000
const open = new Set<QuitHook>()
let quitting: 'politely' | 'by force' | undefined

/** Names work that must not outlive the application. Call the answer when the work has ended by itself. */
export function endOnQuit(hook: QuitHook): () => void {
  open.add(hook)
  if (hook.isPatient) return () => void open.delete(hook)
  // Work that starts while the application ends gets no more time than the rest.
  if (quitting === 'politely') void politely(hook)
  if (quitting === 'by force') force(hook)
  return () => {
    open.delete(hook)
  }
}

/** Ends everything named above, all at once and within about two seconds, but for what needs its time. */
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
  // What has ended may have begun to save something.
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
