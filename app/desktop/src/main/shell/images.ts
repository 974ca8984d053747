import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { copyFile, readFile, stat } from 'node:fs/promises'
import { basename, extname, join, resolve } from 'node:path'
import { imageExtensionOf, imageTypeOf } from '@quillmere/domain/image-kinds'
import type { PastedImage, PickImageResult, SaveImageResult } from '@quillmere/domain/shell-records'
import type { Caller } from '../../bridge/contract.ts'
import type { DesktopHost } from '../../host/desktop-host.ts'
import { quillmereAttachmentsPath, quillmereGeneratedImagesPath } from './home.ts'
import { normalizeAttachmentName, normalizeImageAttachmentInput, safePathSegment } from './image-input.ts'
import { logMainEvent } from './log.ts'
import { isPathInside } from './path-inside.ts'
import { writeFileSafely } from './write-file.ts'

const MAX_PICKED_IMAGE_BYTES = 4 * 1024 * 1024

export async function saveImage(input: unknown): Promise<SaveImageResult> {
  const image = normalizeImageAttachmentInput(input)
  if ('error' in image) return { ok: false, error: image.error }
  const { userId, taskId, mimeType, width, height, bytes } = image
  const id = `att_${randomUUID().replaceAll('-', '')}`
  const extension = imageExtensionOf(mimeType)
  const localPath = join(
    quillmereAttachmentsPath(),
    'users',
    safePathSegment(userId),
    'tasks',
    safePathSegment(taskId),
    `${id}.${extension}`,
  )
  await writeFileSafely(localPath, bytes, { mode: 0o600 })
  const name = normalizeAttachmentName(image.name, extension)
  return {
    ok: true,
    attachment: { id, kind: 'image', mimeType, name, localPath, width, height, sizeBytes: bytes.length },
  }
}

export async function pickImage(host: DesktopHost, caller: Caller): Promise<PickImageResult> {
  try {
    const path = await host.chooseFile(caller, {
      title: 'Attach image',
      filter: { name: 'Images', extensions: ['png', 'jpg', 'jpeg', 'webp'] },
    })
    if (path === null) return { ok: false, cancelled: true }
    const mimeType = imageTypeOf(path)
    if (!mimeType) return { ok: false, error: 'Only PNG, JPEG, or WebP images are supported.' }
    if ((await stat(path)).size > MAX_PICKED_IMAGE_BYTES)
      return { ok: false, error: 'Image is too large. Please choose an image smaller than 4 MB.' }
    const bytes = await readFile(path)
    const dataUrl = toDataUrl(mimeType, bytes)
    const size = await host.imageSize(caller, dataUrl)
    return {
      ok: true,
      image: { dataUrl, mimeType, name: basename(path), ...size, sizeBytes: bytes.length },
    }
  } catch (error) {
    return { ok: false, error: (error instanceof Error && error.message) || 'Unable to read selected image.' }
  }
}

export async function readClipboardImage(host: DesktopHost, caller: Caller): Promise<PastedImage | null> {
  const image = await host.readClipboardImage(caller)
  return image && { ...image, mimeType: 'image/png', name: `clipboard-${Date.now()}.png` }
}

/** Returns the resolved path if the page may read it, else null. The page may read only images of its conversations. */
function safeReadableImagePath(localPath: unknown): string | null {
  if (typeof localPath !== 'string' || !imageTypeOf(localPath)) return null
  const path = resolve(localPath)
  const readable = [quillmereAttachmentsPath(), quillmereGeneratedImagesPath()]
  return readable.some((folder) => isPathInside(folder, path)) ? path : null
}

export async function readImageDataUrl(localPath: unknown): Promise<string | null> {
  const path = safeReadableImagePath(localPath)
  if (!path) return null
  try {
    return toDataUrl(imageTypeOf(path)!, await readFile(path))
  } catch {
    return null
  }
}

const toDataUrl = (mimeType: string, bytes: Buffer) => `data:${mimeType};base64,${bytes.toString('base64')}`

export function showImageMenu(host: DesktopHost, caller: Caller, localPath: unknown): boolean {
  const path = safeReadableImagePath(localPath)
  if (!path) return false
  host.showMenu(caller, [
    { label: 'Copy Image', run: () => void copyImageToClipboard(host, caller, path) },
    { label: 'Save Image As...', run: () => void saveImageAs(host, caller, path) },
  ])
  return true
}

async function copyImageToClipboard(host: DesktopHost, caller: Caller, localPath: string): Promise<boolean> {
  try {
    const bytes = await readFile(localPath)
    return await host.writeClipboardImage(caller, toDataUrl(imageTypeOf(localPath)!, bytes))
  } catch (error) {
    logMainEvent('warn', 'attachments', 'copy_image_failed', { localPath, error })
    return false
  }
}

export async function saveImageAs(host: DesktopHost, caller: Caller, localPath: unknown): Promise<boolean> {
  const path = safeReadableImagePath(localPath)
  if (!path) return false
  let targetPath: string | null = null
  try {
    targetPath = await chooseSaveTarget(host, caller, basename(path))
    if (targetPath === null) return false
    if (resolve(targetPath) !== path) await copyFile(path, targetPath)
    return true
  } catch (error) {
    logMainEvent('warn', 'attachments', 'save_image_as_failed', { localPath: path, targetPath, error })
    return false
  }
}

async function chooseSaveTarget(host: DesktopHost, caller: Caller, name: string): Promise<string | null> {
  const extension = extname(name).toLowerCase()
  const path = await host.chooseSaveTarget(caller, {
    title: 'Save image as',
    defaultName: name,
    filter: { name: 'Images', extensions: [extension.slice(1)] },
  })
  // Add a missing extension: some systems' dialogs do not add one if the user types only a name.
  if (path === null || imageTypeOf(path)) return path
  const fullPath = path + extension
  // The dialog has only checked the name without the extension. If a file with the whole name exists, show the dialog
  // again: the user has not agreed to replace that file.
  return existsSync(fullPath) ? chooseSaveTarget(host, caller, basename(fullPath)) : fullPath
}
