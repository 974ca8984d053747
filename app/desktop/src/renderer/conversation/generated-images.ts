import { imageTypeOf } from '@quillmere/domain/image-kinds'
import type { ImageAttachment } from '@quillmere/domain/shell-records'

export type GeneratedImage = Omit<ImageAttachment, 'sizeBytes'>

/** Matches absolute paths. A path ends at a space, a quote or a closing bracket. */
const PATHS = /\/[^\s`'"<>)\]]*/g
const IMAGE = /^.*generated-images\/.+\.(png|jpe?g|webp)/i

/** Returns the generated images whose paths occur in a text, without duplicates. */
export function generatedImageAttachmentsFromBody(body: string): GeneratedImage[] {
  if (!body.includes('generated-images')) return []
  const images = (body.match(PATHS) ?? []).flatMap((path) => IMAGE.exec(path)?.[0] ?? [])
  return [...new Set(images)].map((localPath) => ({
    id: `generated:${localPath}`,
    kind: 'image',
    mimeType: imageTypeOf(localPath) ?? 'image/png',
    name: localPath.split(/[/\\]/).findLast(Boolean) ?? 'generated-image.png',
    localPath,
  }))
}
