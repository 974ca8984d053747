import { getBridge } from '../lib/bridge.ts'

/** Returns the bridge operations for agents and models. Throws in a page without the desktop application. `missing`
 * is the beginning of the error message. */
export function agentOperations(missing: string) {
  const agent = getBridge()?.agent
  if (!agent) throw new Error(`${missing} unavailable in this runtime.`)
  return agent
}
