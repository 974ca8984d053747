import type { UpMessage } from '../messages.ts'

/** The window shows the application and nothing else: links, scripts, forms and dropped files cannot replace the
 * page or open another window. Web and mail addresses go to the system. */
export function guardNavigation(send: (message: UpMessage) => void): void {
  const openOutside = (address: string) => {
    if (!URL.canParse(address, location.href)) return
    const { origin, href } = new URL(address, location.href)
    // Nobody else knows an address of ours, such as that of a file link in an answer.
    if (origin !== location.origin) send({ host: 'open-outside', url: href })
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

/** Commands of the browser that make no sense in the application: new tab, history, developer tools, print … Elsewhere
 * than on a Mac also "close the window": terminals have taught people to delete a word with that key. */
function isBrowserCommand(event: KeyboardEvent): boolean {
  if (/^F(1|3|7|12)$/.test(event.key)) return true
  if (!event.metaKey && (isMac || !event.ctrlKey)) return false
  // The browser goes by the key too: with a Russian keyboard the letter is another one.
  const key = event.keyCode === deleteKey ? 'Delete' : String.fromCharCode(event.keyCode)
  const commands = event.shiftKey ? 'N I T J C O B M P Delete' : 'N T U J D O S P G'
  // Its developer tools. Without Option they belong to the page: Command+C copies.
  if (isMac && event.altKey && 'IC'.includes(key)) return true
  return `${commands} ${isMac ? '' : 'H W'}`.split(' ').includes(key)
}

const deleteKey = 46
