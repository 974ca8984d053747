import { createKeyedChain } from '@quillmere/domain/concurrency'

/** Maximum time for which other Codex processes wait for the first one in a home. If two processes set up a new home
 * at the same time, they conflict and one of them exits. The same happens after an update that introduces a new
 * database: the first process imports all past threads, which took nearly two minutes for 5 GB, and the other one
 * waits for only 30 s. */
const maxFirstStartMs = 10 * 60_000
const inOrder = createKeyedChain()
const ready = new Set<string>()

/** Waits until a Codex process may start in a home. Only the first process since the start of the application runs
 * alone. Call the returned function with true when the process has responded to its first request, or with false if
 * it never will. */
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
