import type { DesktopBridge } from '../../bridge/contract.ts'

declare global {
  /** The connection to the main process. Created by the desktop window, so `undefined` if a plain browser opens the
   * page. */
  var quillmere: DesktopBridge | undefined
}

export const getBridge = (): DesktopBridge | undefined => globalThis.quillmere

export const toggleWindowMaximize = () => void getBridge()?.window.toggleMaximize()
