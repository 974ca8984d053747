// Runs in the frame of a document, in a process of its own, and makes the page there: a document that takes for ever to
// be read holds up nobody but itself.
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

type Told<Message = FrameMessage> = Message extends unknown ? Omit<Message, 'source'> : never
const tell = (message: Told) => parent.postMessage({ source: frameMessageSource, ...message }, '*')

// Goes on when the document has taken the place of this page.
setInterval(() => tell({ type: 'alive' }), SIGN_OF_LIFE_MS)

const waiting = new Map<string, (asset?: WikiAssetResult) => void>()
addEventListener('message', ({ data }: MessageEvent<AssetMessage>) => waiting.get(data.path)?.(data.asset))
const readAsset = (path: string) =>
  new Promise<WikiAssetResult | undefined>((resolve) => {
    waiting.set(path, resolve)
    tell({ type: 'read', path })
  })

const source: FrameDocument = JSON.parse(document.getElementById(frameDocumentId)!.textContent!)
buildWikiHtmlDocument({ ...source, readAsset }).then(
  (html) => {
    tell({ type: 'shown' })
    // This takes away the listeners of the page that stood here; those that come after it stay.
    document.open()
    emulateBrowser(source, {
      navigate: (href) => tell({ type: 'navigate', href }),
      scrolled: (position) => tell({ type: 'scrolled', ...position }),
    })
    document.write(html)
    document.close()
  },
  (error) => tell({ type: 'failed', error: error instanceof Error ? error.message : '' }),
)
