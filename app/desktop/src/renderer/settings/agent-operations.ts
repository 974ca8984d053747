import { getBridge } from '../lib/bridge.ts'

/** Returns the functions of the main process for agents and models. Throws if the page runs in a plain browser. The
 * error message begins with `missing`. */
export function agentOperations(missing: string) {
  const agent = getBridge()?.agent
  if (!agent) throw new Error(`${missing} unavailable in this runtime.`)
  return agent
}
