import { IMAGE_TOO_LARGE, MAX_ATTACHED_IMAGE_BYTES } from '@quillmere/domain/image-kinds'
import type { PastedImage } from '@quillmere/domain/shell-records'
import { getBridge } from '../../lib/bridge.ts'
import { messageOf } from '../../lib/log.ts'
import { t } from '../../text/t.ts'
import type { Drafts } from './drafts.ts'
import { MAX_COMPOSER_ATTACHMENTS, type SavedImage, saveComposerImage, TOO_MANY } from './save-image.ts'

/**
 * Maximum length of pasted text. Codex rejects prompts of more than 1,048,576 characters, and a prompt also contains
 * instructions for the agent.
 */
const MAX_PASTED_CHARACTERS = 1_000_000

const CANNOT_ATTACH = 'Unable to attach selected image.'

interface Options {
  drafts: Drafts
  /** ID of the task or chat whose draft is shown. Empty if no chat is open. */
  taskId: () => string
  /** Creates a chat and returns its ID. Called when the user adds an image while no chat is open. */
  openChat?: () => string
  /** Error message if the page runs in an ordinary browser, where images cannot be saved. */
  unavailable: string
  /** Message that is shown if an error has no message of its own. */
  failure: string
}

/** Images that are being added by one paste, drop or click. Reading and saving them takes a while. */
interface ImageBatch {
  taskId: string
  /**
   * True once the user has sent the text to which the images belong. The text then waits for these images, and they
   * are not added to the next draft.
   */
  isSent: boolean
  images: SavedImage[]
  done: Promise<void>
}

/**
 * Adds images to the draft in the composer. If the user opens another task or chat while an image is being saved, the
 * image is still added to the draft that was shown before.
 */
export function createImageInput({ drafts, taskId, openChat = () => '', ...texts }: Options) {
  const pending = new Set<ImageBatch>()
  const room = (id: string) => MAX_COMPOSER_ATTACHMENTS - drafts.attachmentsOf(id).length

  function begin(taskId: string, work: (batch: ImageBatch) => Promise<void>): Promise<void> {
    const batch: ImageBatch = { taskId, isSent: false, images: [], done: Promise.resolve() }
    pending.add(batch)
    batch.done = work(batch).finally(() => pending.delete(batch))
    return batch.done
  }

  async function add(image: PastedImage | SavedImage, batch: ImageBatch): Promise<void> {
    batch.taskId ||= openChat()
    const { taskId: id } = batch
    if (!batch.isSent && room(id) <= 0) return drafts.setError(id, TOO_MANY)
    const options = { userId: drafts.userId, taskId: id, ...texts }
    const saved = 'dataUrl' in image ? await saveComposerImage(image, options) : image
    if (batch.isSent) batch.images.push(saved)
    else if (!saved.attachment) drafts.setError(id, saved.error)
    // Check the limit again: other images may have been added while this one was being saved.
    else if (room(id) <= 0) drafts.setError(id, TOO_MANY)
    else drafts.attach(id, saved.attachment)
  }

  /** Adds image files. If one cannot be read, the files after it are skipped. */
  const addFiles = (files: File[]) =>
    begin(taskId(), async (batch) => {
      const free = Math.max(0, room(batch.taskId))
      // Clear the previous error only once. Clearing it before each file would hide an error about an earlier file.
      drafts.setError(batch.taskId, '')
      for (const file of files.slice(0, free)) {
        const image = await fileToPastedImage(file).catch(() => undefined)
        if (!image) return void batch.images.push({ error: CANNOT_ATTACH })
        await add(image, batch)
      }
    })

  /**
   * Asks the main process for the image in the clipboard. The browser does not pass every kind of image to the page.
   */
  const addFromClipboard = () =>
    begin(taskId(), async (batch) => {
      const image = await getBridge()
        ?.attachments.readClipboardImage()
        .catch(() => null)
      if (!image) return
      if (!batch.isSent) drafts.setError(batch.taskId, '')
      await add(image, batch)
    })

  /**
   * Handles pasted or dropped files. Images are attached. For other files, a message asks the user to write the path,
   * because agents read these files from disk.
   */
  function takeFiles(files: File[]): void {
    const id = taskId()
    const images = files.filter(isImage)
    const added = images.length > 0 ? addFiles(images) : Promise.resolve()
    if (images.length < files.length)
      void added.then(() => drafts.setError(id || openChat(), t('writeFilePath')))
  }

  const pendingHere = () => [...pending].filter((batch) => batch.taskId === taskId())
  return {
    hasPending: () => pendingHere().length > 0,
    paste(event: ClipboardEvent): void {
      const files = [...(event.clipboardData?.files ?? [])]
      const text = event.clipboardData?.getData('text/plain') ?? ''
      if (text.length > MAX_PASTED_CHARACTERS) {
        event.preventDefault()
        drafts.setError(taskId() || openChat(), t('pastedTextTooLong'))
        return
      }
      // If there is text to insert, let the browser do that and ignore the image: copied table cells, for example,
      // come with a picture of the table. Without text and files, the clipboard may contain an image that only the
      // main process can read.
      if (hasOwnText(text, files)) return
      if (files.length === 0) return void addFromClipboard()
      event.preventDefault()
      takeFiles(files)
    },
    drop(event: DragEvent): void {
      const files = [...(event.dataTransfer?.files ?? [])]
      if (files.length === 0) return
      event.preventDefault()
      takeFiles(files)
    },
    /**
     * Returns the images that are still being saved, or `undefined` if there are none. Called when the user sends the
     * text: the images then belong to that text and no longer to the composer.
     */
    takePending(): Promise<SavedImage[]> | undefined {
      const taken = pendingHere()
      if (!taken.length) return undefined
      for (const batch of taken) {
        batch.isSent = true
        pending.delete(batch)
      }
      return Promise.allSettled(taken.map(({ done }) => done)).then(() =>
        taken.flatMap(({ images }) => images),
      )
    },
    /**
     * Opens the system's dialog for choosing an image. If it is already open, another click opens a second one,
     * because the first may be hidden behind the window.
     */
    async pick(): Promise<void> {
      const id = taskId()
      const fail = (error: string) => drafts.setError(id || openChat(), error)
      if (room(id) <= 0) return fail(TOO_MANY)
      const bridge = getBridge()
      if (!bridge) return fail('Image attachment is available only inside the desktop runtime.')
      drafts.setError(id, '')
      try {
        const picked = await bridge.attachments.pickImage()
        if (picked.ok) await begin(id, (batch) => add(picked.image, batch))
        else if (!picked.cancelled) fail(picked.error || CANNOT_ATTACH)
      } catch (error) {
        fail(messageOf(error) || CANNOT_ATTACH)
      }
    },
  }
}

const isImage = ({ type }: File): boolean => type.startsWith('image/')

/**
 * True if the clipboard contains text that should be inserted. When a file is copied, the text is only its name, which
 * is not inserted. The path of an image is not inserted either, because the image itself is attached. The path of any
 * other file is inserted, because the agent needs it.
 */
const hasOwnText = (text: string, files: File[]): boolean =>
  text
    .split(/[\r\n]+/)
    .map((line) => line.trim())
    .some(
      (line) =>
        line && !files.some((file) => (isImage(file) ? line.endsWith(file.name) : line === file.name)),
    )

async function fileToPastedImage(file: File): Promise<PastedImage | SavedImage> {
  // Check the size before reading the file: an image of 350 MB would freeze the window for seconds.
  if (file.size > MAX_ATTACHED_IMAGE_BYTES) return { error: IMAGE_TOO_LARGE }
  const dataUrl = await readFileAsDataUrl(file)
  return {
    dataUrl,
    mimeType: file.type || 'image/png',
    name: file.name || `pasted-image-${Date.now()}.png`,
  }
}

const readFileAsDataUrl = (file: File): Promise<string> =>
  new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(String(reader.result))
    reader.onerror = () => reject(reader.error)
    reader.readAsDataURL(file)
  })
