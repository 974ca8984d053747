import type { Caller, PushEvent, PushValue } from '../bridge/contract.ts'

export interface HostImage {
  dataUrl: string
  width: number
  height: number
}

interface FileFilter {
  name: string
  /** File extensions without the dot. */
  extensions: string[]
}

/** What the main process needs from the program that shows its windows. The rest of the main process uses only this
 * interface, so that the program can be replaced. Dialogs resolve to null if the user cancels. */
export interface DesktopHost {
  /** Sends an event to the page of every open window. */
  broadcast<E extends PushEvent>(event: E, value: PushValue<E>): void
  /** Maximises or restores the window. Resolves to true if the window is now maximised. */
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
  /** Copies an image to the clipboard. Resolves to false if the data cannot be decoded as an image. */
  writeClipboardImage(caller: Caller, dataUrl: string): Promise<boolean>
  imageSize(caller: Caller, dataUrl: string): Promise<{ width: number; height: number } | null>
  /** Opens a web or mail address in the system's default program. Ignores all other schemes. */
  openExternal(url: string): void
  /** Shows the number of unread completed tasks as a badge on the application's icon. Resolves to false if that is not
   * possible. */
  showBadge(count: number): Promise<boolean>
  /** Closes all windows and ends the application, as if the user had quit it. */
  quit(): void
}
