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
        // JSON has no form for it: a handler would get null in place of what it takes by default.
        while (args.length > 0 && args.at(-1) === undefined) args.pop()
        // A value without a JSON form throws here and rejects the request.
        send({ id, op, args })
        waiting.set(id, { resolve, reject })
      })

  /** A document without a JSON form is like one that could not be written. */
  const writeJson = (key: string, value: unknown) =>
    ask('cache.writeJson')(key, value).catch((error) => {
      if (!(error instanceof TypeError)) throw error
      const details = { key, ok: false, message: error.message }
      void ask('log.event')({ level: 'warn', scope: 'cache.local', event: 'write_json_finished', details })
      return false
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

  const own: Record<string, (...args: never[]) => Promise<unknown>> = { 'cache.writeJson': writeJson }
  const groups = Object.entries(contract).map(([group, entries]) => [
    group,
    Object.freeze(
      Object.fromEntries(
        Object.entries(entries).map(([name, { kind }]) => [
          name,
          own[`${group}.${name}`] ?? (kind === 'push' ? subscribe : ask)(`${group}.${name}`),
        ]),
      ),
    ),
  ])
  return { bridge: Object.freeze({ ...info, ...Object.fromEntries(groups) }), receive }
}
