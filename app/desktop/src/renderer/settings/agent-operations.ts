import { getBridge } from '../lib/bridge.ts'

/** The operations on agents and models. A page without the desktop window around it has none, and says what is
 * missing. */
export function agentOperations(missing: string) {
  const agent = getBridge()?.agent
  if (!agent) throw new Error(`${missing} unavailable in this runtime.`)
  return agent
}
