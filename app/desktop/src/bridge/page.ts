import { contract, type DesktopBridge } from './contract.ts'
import type { BridgeInfo, MainMessage, PageMessage } from './message.ts'

/** Makes the page's object from the table. `receive` is to be called with every message of the main process. */
export function createBridge(
  info: BridgeInfo,
  send: (message: PageMessage) => void,
): { bridge: DesktopBridge; receive: (message: MainMessage) => void } {
  const waiting = new Map<number, { resolve: (value: unknown) => void; reject: (error: Error) => void }>()
  const subscriptions = new Map<string, Set<{ callback: (value: unknown) => void }>>()
  let lastId = 0

  const ask =
    (op: string) =>
    (...args: unknown[]) =>
      new Promise((resolve, reject) => {
        const id = ++lastId
        // A value without a JSON form throws here and rejects the request.
        send({ id, op, args })
        waiting.set(id, { resolve, reject })
      })

  const subscribe = (event: string) => (callback: (value: unknown) => void) => {
    // An object of its own for each registration: the same callback may be registered twice.
    const subscription = { callback }
    const all = subscriptions.get(event) ?? new Set()
    subscriptions.set(event, all.add(subscription))
    return () => {
      all.delete(subscription)
    }
  }

  const receive = (message: MainMessage) => {
    if ('event' in message) {
      for (const { callback } of [...(subscriptions.get(message.event) ?? [])])
        try {
          callback(message.value)
        } catch (error) {
          reportError(error)
        }
      return
    }
    const request = waiting.get(message.id)
    waiting.delete(message.id)
    if ('error' in message) request?.reject(new Error(message.error))
    else request?.resolve(message.value)
  }

  const groups = Object.entries(contract).map(([group, entries]) => [
    group,
    Object.freeze(
      Object.fromEntries(
        Object.entries(entries).map(([name, { kind }]) => [
          name,
          (kind === 'push' ? subscribe : ask)(`${group}.${name}`),
        ]),
      ),
    ),
  ])
  return { bridge: Object.freeze({ ...info, ...Object.fromEntries(groups) }), receive }
}
