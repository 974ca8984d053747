import type { DesktopBridge } from '../../bridge/contract.ts'

declare global {
  /** Made by the desktop window; missing when the page is opened in a plain browser. */
  var quillmere: DesktopBridge | undefined
}

export const getBridge = (): DesktopBridge | undefined => globalThis.quillmere

export const toggleWindowMaximize = () => void getBridge()?.window.toggleMaximize()
