import { createKeyedChain } from '@quillmere/domain/concurrency'
import { pushStep, stopSignal, throwIfStopped } from '../git/steps.ts'
import { type LocatedPath, normalizeWorkspacePathForCompare } from '../location.ts'
import { abortError } from '../process.ts'

/** Waits until both promises have settled, even if one fails early. `Promise.all` would fail at once, and the other
 * operation would still be running while the caller handles the error. */
export async function settleBoth<A, B>(one: Promise<A>, other: Promise<B>): Promise<[A, B]> {
  await Promise.allSettled([one, other])
  return [await one, await other]
}

const chain = createKeyedChain()

/** Runs operations on the same checkout one after the other. The user can stop an operation while it waits. Once the
 * operation runs, it has to check by itself whether the user has stopped it. */
export async function runExclusive<T>({ location, path }: LocatedPath, work: () => Promise<T>): Promise<T> {
  const signal = stopSignal()
  throwIfStopped()
  let begun = false
  const host = location.kind === 'ssh' ? location.target : ''
  const turn = chain(`${host}\0${normalizeWorkspacePathForCompare(location, path)}`, () => {
    throwIfStopped()
    begun = true
    return work()
  })
  await new Promise((done) => setImmediate(done))
  if (begun) return turn
  pushStep('info', 'Waiting for another set-up of this repository...', 'validating')
  return new Promise((resolve, reject) => {
    const cancel = () => {
      if (!begun) reject(abortError())
    }
    signal?.addEventListener('abort', cancel, { once: true })
    if (signal?.aborted) cancel()
    turn.then(resolve, reject).finally(() => signal?.removeEventListener('abort', cancel))
  })
}
