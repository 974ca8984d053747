/** Runs jobs with the same key one after another. A job that fails does not stop the next one. */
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

/** Detects stale responses: only the response to the newest request is valid. */
export function createStaleGuard() {
  let newest = 0
  return {
    /** Starts a request. Returns a function that returns true while no newer request has started. */
    begin(): () => boolean {
      const mine = ++newest
      return () => mine === newest
    },
    /** Makes all pending requests stale. */
    cancel(): void {
      newest++
    },
  }
}

/** Runs `work` for one value at a time and keeps only the newest waiting value. If a waiting value is replaced, its
 * caller gets the result for the newer one. */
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
