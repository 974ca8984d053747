interface Work {
  /** Ends the work politely; resolves when it is gone. */
  end: () => Promise<void>
  /** Ends it at once. */
  force: () => void
  /** It must not be cut off, however long it takes. */
  isPatient?: boolean
}

const politeMs = 2000
const open = new Set<Work>()
let quitting: 'politely' | 'by force' | undefined

/** Names work that must not outlive the application. Call the answer when the work has ended by itself. */
export function mustEnd(work: Work): () => void {
  open.add(work)
  if (work.isPatient) return () => void open.delete(work)
  // Work that starts while the application ends gets no more time than the rest.
  if (quitting === 'politely') void politely(work)
  if (quitting === 'by force') force(work)
  return () => {
    open.delete(work)
  }
}

/** Ends everything named above, all at once and within about two seconds, but for what needs its time. */
export async function endAllWork(): Promise<void> {
  quitting = 'politely'
  const ended = endPatiently()
  let timer: NodeJS.Timeout | undefined
  await Promise.race([
    Promise.all(openWork(false).map(politely)),
    new Promise((done) => {
      timer = setTimeout(done, politeMs)
    }),
  ])
  clearTimeout(timer)
  quitting = 'by force'
  for (const work of openWork(false)) force(work)
  await ended
  // What has ended may have begun to save something.
  await endPatiently()
}

const openWork = (isPatient: boolean) => [...open].filter((work) => Boolean(work.isPatient) === isPatient)

async function endPatiently(): Promise<void> {
  while (openWork(true).length > 0) await Promise.all(openWork(true).map(politely))
}

async function politely(work: Work): Promise<void> {
  try {
    await work.end()
    open.delete(work)
  } catch {}
}

function force(work: Work): void {
  open.delete(work)
  try {
    work.force()
  } catch {}
}
