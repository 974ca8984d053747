import { createSignal } from 'solid-js'
import { createPaneWidth } from '../ui/pane-width.ts'

const WIDTH_KEY = 'quillmere.quickMessage.sidebarWidth'
const COLLAPSED_KEY = 'quillmere.quickMessage.sidebarCollapsed'

/** The width of the list of chats, and whether it is collapsed. Both are stored, so that they are the same after a
 * restart. */
export function createSidebarState() {
  const pane = createPaneWidth({ storageKey: WIDTH_KEY, initial: 338, min: 210, max: 420, grows: 'right' })
  const stored = localStorage.getItem(COLLAPSED_KEY) ?? ''
  const [collapsed, setCollapsed] = createSignal(['true', '1'].includes(stored))
  return {
    pane,
    collapsed,
    toggle(): void {
      localStorage.setItem(COLLAPSED_KEY, String(setCollapsed((before) => !before)))
    },
  }
}
