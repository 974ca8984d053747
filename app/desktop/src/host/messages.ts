import type { PageMessage } from '../bridge/message.ts'
import type { HostImage } from './desktop-host.ts'

/** Names that the browser puts into the page: the world of the host's script, and its way to the main process. */
export const isolatedWorld = 'quillmere'
export const bindingName = 'quillmereSend'

export const smallestWindow = { width: 1120, height: 720 }

/** What a document sends: requests of the application, and those of the host's own scripts. */
export type UpMessage = PageMessage | { host: 'open-outside'; url: string } | { host: 'window-too-small' }

/** What the main process calls in the isolated world. */
export interface IsolatedWorld {
  /** Hands a message to the page, as JSON. */
  deliver(text: string): void
  /** Resolves with the chosen entry, -1 when the menu closes without a choice. */
  showMenu(labels: string[]): Promise<number>
  /** Whether the page's icon, which is also the window's, has a red dot. */
  showDot(isShown: boolean): Promise<void>
  imageSize(dataUrl: string): Promise<{ width: number; height: number } | null>
  readClipboardImage(): Promise<HostImage | null>
  writeClipboardImage(dataUrl: string): Promise<boolean>
}
