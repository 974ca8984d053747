// Builds the HTML page of a document. This code runs inside the document's frame, which has its own process. Even if a
// document takes forever to parse, the rest of the application still responds.
import type { WikiAssetResult } from '@quillmere/domain/wiki-records'
import { emulateBrowser } from './frame-browser.ts'
import { buildWikiHtmlDocument } from './html-document.ts'
import {
  type AssetMessage,
  type FrameDocument,
  type FrameMessage,
  frameDocumentId,
  frameMessageSource,
  SIGN_OF_LIFE_MS,
} from './messages.ts'

type OutgoingMessage<Message = FrameMessage> = Message extends unknown ? Omit<Message, 'source'> : never
const send = (message: OutgoingMessage) => parent.postMessage({ source: frameMessageSource, ...message }, '*')

// The timer keeps running after the document has replaced this page. If its messages stop, the application
// knows that the document no longer responds.
setInterval(() => send({ type: 'alive' }), SIGN_OF_LIFE_MS)

const waiting = new Map<string, (asset?: WikiAssetResult) => void>()
addEventListener('message', ({ data }: MessageEvent<AssetMessage>) => waiting.get(data.path)?.(data.asset))
const readAsset = (path: string) =>
  new Promise<WikiAssetResult | undefined>((resolve) => {
    waiting.set(path, resolve)
    send({ type: 'read', path })
  })

const source: FrameDocument = JSON.parse(document.getElementById(frameDocumentId)!.textContent!)
buildWikiHtmlDocument({ ...source, readAsset }).then(
  (html) => {
    send({ type: 'shown' })
    // This call removes the listeners of the current page, so new listeners have to be added afterwards.
    document.open()
    emulateBrowser(source, {
      navigate: (href) => send({ type: 'navigate', href }),
      scrolled: (position) => send({ type: 'scrolled', ...position }),
    })
    document.write(html)
    document.close()
  },
  (error) => send({ type: 'failed', error: error instanceof Error ? error.message : '' }),
)
