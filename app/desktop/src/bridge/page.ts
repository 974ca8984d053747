import { contract, type DesktopBridge } from './contract.ts'
import type { BridgeInfo, MainMessage, PageMessage } from './message.ts'

/** Creates the page's object `quillmere` from the contract. Call `receive` with every message that arrives from the
 * main process. */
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
        // Remove each `undefined` at the end of the arguments. JSON would turn it into null, and the
        // handler's default value would not be used.
        while (args.length > 0 && args.at(-1) === undefined) args.pop()
        // `send` throws for a value that JSON cannot represent. That rejects the promise.
        send({ id, op, args })
        waiting.set(id, { resolve, reject })
      })

  /** Writes a stored document. If JSON cannot represent the value, resolves to false, as for any other failed write. */
  const writeJson = (key: string, value: unknown) =>
    ask('cache.writeJson')(key, value).catch((error) => {
      if (!(error instanceof TypeError)) throw error
      const details = { key, ok: false, message: error.message }
      void ask('log.event')({ level: 'warn', scope: 'cache.local', event: 'write_json_finished', details })
      return false
    })

  const subscribe = (event: string) => (callback: (value: unknown) => void) => {
    // Create an object for each subscription, because the same callback may be subscribed twice.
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
