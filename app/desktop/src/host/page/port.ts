import type { BridgeInfo } from '../../bridge/message.ts'

/** The page's scripts and the host's script in the same document communicate through a DOM node that is in no
 * document. The node is handed over before any other script runs. Neither side can access the other's
 * variables. */
export const portEvent = 'quillmere-port'
export const upEvent = 'up'
export const downEvent = 'down'

/** Free variable of the page's script. The main process wraps the script in a function that has it as a parameter. */
export interface PageInfo extends BridgeInfo {
  origin: string
}
