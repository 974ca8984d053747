import type { Caller, PushEvent, PushValue } from '../bridge/contract.ts'

export interface HostImage {
  /** "data:image/png;base64,…" */
  dataUrl: string
  width: number
  height: number
}

interface FileFilter {
  name: string
  /** Without the dot. */
  extensions: string[]
}

/** What the application takes from a desktop shell. The rest of the main process knows this interface only, so
 * that another shell can take its place. Dialogs answer null when the user cancels. */
export interface DesktopHost {
  /** Sends an event to the page of every open window. */
  broadcast<E extends PushEvent>(event: E, value: PushValue<E>): void
  /** Maximises or restores; answers whether the window is maximised now. */
  toggleMaximize(caller: Caller): Promise<boolean>
  chooseFolder(caller: Caller, options: { title: string; defaultPath: string }): Promise<string | null>
  chooseFile(caller: Caller, options: { title: string; filter: FileFilter }): Promise<string | null>
  chooseSaveTarget(
    caller: Caller,
    options: { title: string; defaultName: string; filter?: FileFilter },
  ): Promise<string | null>
  /** Shows a context menu at the pointer and returns at once. */
  showMenu(caller: Caller, items: { label: string; run: () => void }[]): void
  readClipboardImage(caller: Caller): Promise<HostImage | null>
  /** False when the bytes are no image that can be decoded. */
  writeClipboardImage(caller: Caller, dataUrl: string): Promise<boolean>
  imageSize(caller: Caller, dataUrl: string): Promise<{ width: number; height: number } | null>
  /** Hands a web or mail address to the system; every other scheme is dropped. */
  openExternal(url: string): void
  /** Shows the number of unread completed tasks; false where the shell has no badge. */
  showBadge(count: number): Promise<boolean>
  /** Closes all windows and ends the application in the ordinary way. */
  quit(): void
}
