import type { HostImage } from '../desktop-host.ts'

/** Converts a data URL to a blob. Decodes it by hand, because the page's content policy forbids `fetch` for data
 * URLs. */
function toBlob(dataUrl: string): Blob {
  const [head = '', content = ''] = dataUrl.split(',', 2)
  return new Blob([Uint8Array.from(atob(content), (character) => character.charCodeAt(0))], {
    type: /^data:([^;]+)/.exec(head)?.[1] ?? '',
  })
}

const toDataUrl = (blob: Blob) =>
  new Promise<string>((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(String(reader.result))
    reader.onerror = () => reject(reader.error)
    reader.readAsDataURL(blob)
  })

async function decode(blob: Blob): Promise<ImageBitmap | null> {
  try {
    return await createImageBitmap(blob)
  } catch {
    return null
  }
}

export async function imageSize(dataUrl: string): Promise<{ width: number; height: number } | null> {
  const bitmap = await decode(toBlob(dataUrl))
  if (!bitmap) return null
  const { width, height } = bitmap
  bitmap.close()
  return { width, height }
}

export async function readClipboardImage(): Promise<HostImage | null> {
  for (const item of await navigator.clipboard.read()) {
    if (!item.types.includes('image/png')) continue
    const dataUrl = await toDataUrl(await item.getType('image/png'))
    const size = await imageSize(dataUrl)
    if (size) return { dataUrl, ...size }
  }
  return null
}

export async function writeClipboardImage(dataUrl: string): Promise<boolean> {
  const bitmap = await decode(toBlob(dataUrl))
  if (!bitmap) return false
  const canvas = new OffscreenCanvas(bitmap.width, bitmap.height)
  canvas.getContext('2d')!.drawImage(bitmap, 0, 0)
  bitmap.close()
  // Convert the image to PNG: the clipboard accepts no other type.
  const png = await canvas.convertToBlob({ type: 'image/png' })
  await navigator.clipboard.write([new ClipboardItem({ 'image/png': png })])
  return true
}
