import type { UpMessage } from '../messages.ts'

/** The window shows the application and nothing else: links, scripts, forms and dropped files cannot replace the
 * page or open another window. Web and mail addresses go to the system. */
export function keepWindow(send: (message: UpMessage) => void): void {
  const openOutside = (address: string) => {
    if (URL.canParse(address, location.href))
      send({ host: 'open-outside', url: new URL(address, location.href).href })
  }
  globalThis.open = (address?: string | URL) => {
    if (address) openOutside(String(address))
    return null
  }

  const followLink = (event: MouseEvent) => {
    const link = event
      .composedPath()
      .find((node): node is HTMLAnchorElement => node instanceof HTMLAnchorElement)
    if (!link?.href || event.defaultPrevented) return
    const newWindow =
      (link.target && link.target !== '_self') ||
      event.ctrlKey ||
      event.metaKey ||
      event.shiftKey ||
      event.button === 1
    if (!newWindow) return
    event.preventDefault()
    openOutside(link.href)
  }
  addEventListener('click', followLink)
  addEventListener('auxclick', followLink)
  navigation.addEventListener('navigate', (event) => {
    if (event.cancelable && !event.destination.sameDocument && event.navigationType !== 'reload')
      event.preventDefault()
  })

  for (const type of ['dragover', 'drop'] as const)
    addEventListener(type, (event) => {
      if (event.defaultPrevented || isTextForField(event)) return
      event.preventDefault()
      if (event.dataTransfer) event.dataTransfer.dropEffect = 'none'
    })

  addEventListener('keydown', (event) => {
    if (isBrowserCommand(event)) event.preventDefault()
  })
}

const isTextForField = ({ target, dataTransfer }: DragEvent) =>
  target instanceof Element &&
  target.closest('input, textarea, [contenteditable]') !== null &&
  !dataTransfer?.types.includes('Files')

/** On macOS the Control key moves and deletes in text fields. */
const isMac = /^Mac/.test(navigator.platform)

/** Commands of the browser that make no sense in the application: new tab, history, developer tools, print … */
function isBrowserCommand(event: KeyboardEvent): boolean {
  if (/^F(1|3|7|12)$/.test(event.key)) return true
  if (!event.metaKey && (isMac || !event.ctrlKey)) return false
  return (event.shiftKey ? /^([nitjcobm]|Delete)$/i : /^[ntuhjdospg]$/i).test(event.key)
}
