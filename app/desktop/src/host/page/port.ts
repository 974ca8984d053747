import type { BridgeInfo } from '../../bridge/message.ts'

/** The page's own scripts and the host's script in the same document reach each other through a node that is in
 * no document, handed over before any other script runs. Neither sees the other's variables. */
export const portEvent = 'quillmere-port'
export const upEvent = 'up'
export const downEvent = 'down'

/** Free variable of the page's script; the main process wraps the script into a function that names it. */
export interface PageInfo extends BridgeInfo {
  origin: string
}
