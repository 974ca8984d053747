import type { DesktopBridge } from './contract.ts'

/** The messages between the page and the main process, sent as JSON. */
export interface PageMessage {
  id: number
  op: string
  args: unknown[]
}
export type MainMessage =
  { id: number; value: unknown } | { id: number; error: string } | { event: string; value: unknown }

/** The properties of the page's object `quillmere` that are plain values. */
export type BridgeInfo = Pick<DesktopBridge, 'platform' | 'version' | 'appInfo'>
