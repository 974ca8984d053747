import type { PageMessage } from '../bridge/message.ts'
import type { HostImage } from './desktop-host.ts'

/** Names that exist in the page: the isolated world (a JavaScript context of its own) in which the host's script runs,
 * and the function that sends a message to the main process. */
export const isolatedWorld = 'quillmere'
export const bindingName = 'quillmereSend'

export const smallestWindow = { width: 1120, height: 720 }

/** A message from a document to the main process: a request of the application's page, or a message of the host's own
 * scripts. */
export type UpMessage = PageMessage | { host: 'open-outside'; url: string } | { host: 'window-too-small' }

/** Functions of the host's script in the isolated world. The main process calls them. */
export interface IsolatedWorld {
  /** Passes a message from the main process to the page. `text` is JSON. */
  deliver(text: string): void
  /** Shows a context menu. Resolves to the index of the chosen entry, or -1 if the menu closes without a choice. */
  showMenu(labels: string[]): Promise<number>
  /** Shows or hides a red dot on the page's icon, which is also the window's icon. */
  showDot(isShown: boolean): Promise<void>
  imageSize(dataUrl: string): Promise<{ width: number; height: number } | null>
  readClipboardImage(): Promise<HostImage | null>
  writeClipboardImage(dataUrl: string): Promise<boolean>
}
