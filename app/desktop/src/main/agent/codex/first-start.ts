import { createKeyedChain } from '@quillmere/domain/concurrency'

/** Maximum time for which other Codex processes wait until the first one has started. Two processes that set up the
 * same new Codex home (`CODEX_HOME`) at the same time conflict, and one of them exits. The same happens after some
 * Codex updates: the first process imports all past conversations into a new database, which took nearly two minutes
 * for 5 GB, and the other process gives up after 30 s. */
const maxFirstStartMs = 10 * 60_000
const runInOrder = createKeyedChain()
const ready = new Set<string>()

/** Waits until a Codex process may start with the Codex home `home`. The first process since the start of the
 * application must start alone, because simultaneous first starts conflict. All others wait for it. The caller
 * must call the returned function: with true when the process has responded to its first request, or with false if
 * the start has failed. */
export function waitForFirstStart(home: string): Promise<(answered: boolean) => void> {
  if (ready.has(home)) return Promise.resolve(() => {})
  return new Promise((enter) => {
    void runInOrder(home, async () => {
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
