import type { DesktopBridge } from './contract.ts'

/** What the page and the main process say to each other, as JSON. */
export interface PageMessage {
  id: number
  op: string
  args: unknown[]
}
export type MainMessage =
  { id: number; value: unknown } | { id: number; error: string } | { event: string; value: unknown }

/** The members of the page's object that are no operations. */
export type BridgeInfo = Pick<DesktopBridge, 'platform' | 'version' | 'appInfo'>
