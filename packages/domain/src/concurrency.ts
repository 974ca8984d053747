/** Does work one after the other for each key. A failed piece does not stop the next one. */
export function createKeyedChain() {
  const ends = new Map<string, Promise<unknown>>()
  return function run<T>(key: string, work: () => Promise<T> | T): Promise<T> {
    const result = (ends.get(key) ?? Promise.resolve()).then(work)
    const end = result.then(
      () => {},
      () => {},
    )
    ends.set(key, end)
    end.then(() => {
      if (ends.get(key) === end) ends.delete(key)
    })
    return result
  }
}

/** Tells whether a late answer still counts: only the newest ticket is valid. */
export function createStaleGuard() {
  let newest = 0
  return {
    /** Starts a question; the function answers whether it is still the newest. */
    begin(): () => boolean {
      const mine = ++newest
      return () => mine === newest
    },
    /** Makes every question that is still open too late. */
    cancel(): void {
      newest++
    },
  }
}

/** Runs one piece at a time and keeps only the newest of those that wait. Everybody whose piece was replaced
 * gets the answer of the newer one. */
export function createLatest<Value>(work: (value: Value) => Promise<void>) {
  let running: Promise<void> | undefined
  let waiting: { value: Value; done: Promise<void>; start: () => void } | undefined
  const run = (value: Value): Promise<void> => {
    const mine = work(value).finally(() => {
      running = undefined
      const next = waiting
      waiting = undefined
      next?.start()
    })
    running = mine
    return mine
  }
  return (value: Value): Promise<void> => {
    if (!running) return run(value)
    if (waiting) {
      waiting.value = value
      return waiting.done
    }
    let start!: () => void
    const entry = {
      value,
      start: () => start(),
      done: new Promise<void>((resolve, reject) => {
        start = () => run(entry.value).then(resolve, reject)
      }),
    }
    waiting = entry
    return entry.done
  }
}
