import { createKeyedChain } from '@quillmere/domain/order'
import type { SetupStep, WorkspaceLocation } from '@quillmere/domain/workspace-records'
import { pushStep } from '../git/steps.ts'
import { normalizeWorkspacePathForCompare } from '../location.ts'
import { abortError, throwIfAborted } from '../process.ts'

const chain = createKeyedChain()

/** Set-ups change a checkout one after the other. Waiting can be cancelled; the work has to see to itself. */
export async function inTurn<T>(
  location: WorkspaceLocation,
  checkout: string,
  steps: SetupStep[],
  signal: AbortSignal | undefined,
  work: () => Promise<T>,
): Promise<T> {
  throwIfAborted(signal)
  let begun = false
  const host = location.kind === 'ssh' ? location.target : ''
  const turn = chain(`${host}\0${normalizeWorkspacePathForCompare(location, checkout)}`, () => {
    throwIfAborted(signal)
    begun = true
    return work()
  })
  await new Promise((done) => setImmediate(done))
  if (begun) return turn
  pushStep(steps, 'info', 'Waiting for another set-up of this repository...', 'validating')
  return new Promise((resolve, reject) => {
    const cancel = () => {
      if (!begun) reject(abortError())
    }
    signal?.addEventListener('abort', cancel, { once: true })
    if (signal?.aborted) cancel()
    turn.then(resolve, reject).finally(() => signal?.removeEventListener('abort', cancel))
  })
}
