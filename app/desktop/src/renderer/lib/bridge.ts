import type { DesktopBridge } from '../../bridge/contract.ts'

declare global {
  /** Created by the desktop window. `undefined` if the page is opened in a plain browser. */
  var quillmere: DesktopBridge | undefined
}

export const getBridge = (): DesktopBridge | undefined => globalThis.quillmere

export const toggleWindowMaximize = () => void getBridge()?.window.toggleMaximize()
