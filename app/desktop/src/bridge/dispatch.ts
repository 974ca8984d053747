import { type AllHandlers, type Caller, contract } from './contract.ts'

/** Calls the handler of a request. `op` comes from the page, so it is rejected if the contract has no such request. */
export async function dispatch(
  handlers: AllHandlers,
  caller: Caller,
  op: string,
  args: unknown[],
): Promise<unknown> {
  const [group = '', name = ''] = op.split('.')
  const entry = own(own(contract, group), name) as { kind: string } | undefined
  if (entry?.kind !== 'request') throw new Error(`The application knows no request "${op}".`)
  const handler = own(own(handlers, group), name) as (caller: Caller, ...args: unknown[]) => unknown
  return await handler(caller, ...args)
}

const own = (record: unknown, name: string): unknown =>
  record && Object.hasOwn(record, name) ? (record as Record<string, unknown>)[name] : undefined
