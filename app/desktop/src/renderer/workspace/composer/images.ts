import type { PastedImage } from '@quillmere/domain/shell-records'
import { createSignal } from 'solid-js'
import { getBridge } from '../../lib/bridge.ts'
import { messageOf } from '../../lib/log.ts'
import { MAX_COMPOSER_ATTACHMENTS, TOO_MANY } from './add-image.ts'

const CANNOT_ATTACH = 'Unable to attach selected image.'

interface Options {
  taskId: () => string
  attachmentCount: () => number
  /** Adds it to the shown task; answers when it is there. */
  onAddImage: (image: PastedImage) => Promise<void>
  onAttachmentError: (error: string) => void
}

/** The ways of a picture into the composer. One that comes after the user has gone to another task is dropped. */
export function createImageInput({ taskId, attachmentCount, onAddImage, onAttachmentError }: Options) {
  const [picking, setPicking] = createSignal(false)
  /** Pictures that are being read and saved. */
  const underway = new Set<Promise<void>>()
  let isSendWaiting = false
  const followTask = () => {
    const task = taskId()
    return () => taskId() === task
  }

  function follow(adding: Promise<void>): Promise<void> {
    underway.add(adding)
    return adding.finally(() => underway.delete(adding))
  }

  /** A file that cannot be read ends the paste. */
  async function addFiles(files: File[]): Promise<void> {
    const isSameTask = followTask()
    const free = Math.max(0, MAX_COMPOSER_ATTACHMENTS - attachmentCount())
    // Only here: what is wrong with one of the files is still told when the next one has been added.
    onAttachmentError('')
    for (const file of files.slice(0, free)) {
      const image = await fileToPastedImage(file).catch(() => undefined)
      if (!image || !isSameTask()) return
      await onAddImage(image)
      if (!isSameTask()) return
    }
  }

  /** The system has pictures that it does not give to the page. */
  async function addFromClipboard(): Promise<void> {
    const isSameTask = followTask()
    const image = await getBridge()
      ?.attachments.readClipboardImage()
      .catch(() => null)
    if (!image || !isSameTask()) return
    onAttachmentError('')
    await onAddImage(image)
  }

  return {
    picking,
    paste(event: ClipboardEvent): void {
      const files = imageFilesFromClipboard(event.clipboardData)
      if (files.length === 0) return void follow(addFromClipboard())
      event.preventDefault()
      void follow(addFiles(files))
    },
    /** Sends at once, or as soon as the pictures are there that the user has added. */
    async send(send: () => void): Promise<void> {
      if (isSendWaiting) return
      const isSameTask = followTask()
      isSendWaiting = true
      while (underway.size) await Promise.allSettled(underway)
      isSendWaiting = false
      if (isSameTask()) send()
    },
    async pick(): Promise<void> {
      if (picking()) return
      if (attachmentCount() >= MAX_COMPOSER_ATTACHMENTS) return onAttachmentError(TOO_MANY)
      const bridge = getBridge()
      if (!bridge) return onAttachmentError('Image attachment is available only inside the desktop runtime.')
      const isSameTask = followTask()
      setPicking(true)
      onAttachmentError('')
      try {
        const picked = await bridge.attachments.pickImage()
        if (!isSameTask()) return
        if (picked.ok) await follow(onAddImage(picked.image))
        else if (!picked.cancelled) onAttachmentError(picked.error || CANNOT_ATTACH)
      } catch (error) {
        if (isSameTask()) onAttachmentError(messageOf(error) || CANNOT_ATTACH)
      } finally {
        setPicking(false)
      }
    },
  }
}

/** The pictures of a paste, in their order. */
const imageFilesFromClipboard = (data: DataTransfer | null): File[] =>
  [...(data?.items ?? [])]
    .filter(({ kind, type }) => kind === 'file' && type.startsWith('image/'))
    .flatMap((item) => item.getAsFile() ?? [])

async function fileToPastedImage(file: File): Promise<PastedImage> {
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
