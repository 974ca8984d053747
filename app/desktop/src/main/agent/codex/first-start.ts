import { createKeyedChain } from '@quillmere/domain/concurrency'

/** Two processes that set up a new Codex home at the same moment disturb each other, and one of them ends. So do two
 * after an update that begins a new database: the first one reads all threads of the past into it, which took nearly two
 * minutes for 5 GB, and the other waits for no more than 30 s. */
const maxFirstStartMs = 10 * 60_000
const inOrder = createKeyedChain()
const ready = new Set<string>()

/** Waits until a Codex process may start in a home. Only the first one since the application began runs alone.
 * Call the answer with true when the process has answered its first request, with false when it never will. */
export function enterCodexHome(home: string): Promise<(answered: boolean) => void> {
  if (ready.has(home)) return Promise.resolve(() => {})
  return new Promise((enter) => {
    void inOrder(home, async () => {
      if (ready.has(home)) return enter(() => {})
      const answered = await new Promise<boolean>((leave) => {
        const timer = setTimeout(leave, maxFirstStartMs, true)
        enter((answered) => {
          clearTimeout(timer)
          leave(answered)
        })
      })
      if (answered) ready.add(home)
    })
  })
}
