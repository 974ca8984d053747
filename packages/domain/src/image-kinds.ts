/** Image types that prompts and answers can contain, by file extension. A new file gets the first extension of its
 * type. */
const types = { png: 'image/png', jpg: 'image/jpeg', jpeg: 'image/jpeg', webp: 'image/webp' } as const
export type ImageMimeType = (typeof types)[keyof typeof types]

/** Returns the image type for a file name's extension, in any letter case. The content is not read. */
export const imageTypeOf = (path: string): ImageMimeType | undefined =>
  new Map<string, ImageMimeType>(Object.entries(types)).get(/\.([^.]*)$/.exec(path.toLowerCase())?.[1] ?? '')

export const imageExtensionOf = (mimeType: string): string =>
  Object.entries(types).find(([, type]) => type === mimeType)?.[0] ?? 'png'

export const MAX_ATTACHED_IMAGE_BYTES = 8 * 1024 * 1024
export const IMAGE_TOO_LARGE = 'Image is too large. The current limit is 8 MB.'
