// Runs in an isolated world of every document: the document's own scripts cannot access its variables. Only this world
// can send messages to the main process.
import { bindingName, type IsolatedWorld, smallestWindow, type UpMessage } from '../messages.ts'
import { showDot } from './icon.ts'
import { imageSize, readClipboardImage, writeClipboardImage } from './images.ts'
import { showMenu } from './menu.ts'
import { downEvent, portEvent, upEvent } from './port.ts'

const settledMs = 100
const sendText = (text: string) =>
  (globalThis as unknown as Record<string, (text: string) => void>)[bindingName]!(text)
const send = (message: UpMessage) => sendText(JSON.stringify(message))

if (self === top)
  addEventListener(
    portEvent,
    (event) => {
      const port = (event as MouseEvent).relatedTarget
      if (!port) return
      port.addEventListener(upEvent, (message) => sendText((message as CustomEvent<string>).detail))
      const world: IsolatedWorld = {
        deliver: (text) => void port.dispatchEvent(new CustomEvent(downEvent, { detail: text })),
        showMenu,
        showDot,
        imageSize,
        readClipboardImage,
        writeClipboardImage,
      }
      Object.assign(globalThis, world)
      reportSmallWindow()
    },
    { once: true },
  )

/** Reports if the user has made the window too small, because browsers have no minimum window size. The main process
 * then enlarges the window. Another report is sent only after the window was large enough again: otherwise a window
 * manager that undoes the change would cause an endless loop. */
function reportSmallWindow() {
  let timer: ReturnType<typeof setTimeout>
  let wasSmall = false
  addEventListener('resize', () => {
    clearTimeout(timer)
    timer = setTimeout(() => {
      const isSmall = outerWidth < smallestWindow.width || outerHeight < smallestWindow.height
      if (isSmall && !wasSmall) send({ host: 'window-too-small' })
      wasSmall = isSmall
    }, settledMs)
  })
}
