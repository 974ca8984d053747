/** The images that prompts and answers may hold, by the endings of their files. A new file gets the first that fits. */
const types = { png: 'image/png', jpg: 'image/jpeg', jpeg: 'image/jpeg', webp: 'image/webp' } as const
export type ImageMimeType = (typeof types)[keyof typeof types]

/** By the name alone, in any letter case. */
export const imageTypeOf = (path: string): ImageMimeType | undefined =>
  new Map<string, ImageMimeType>(Object.entries(types)).get(/\.([^.]*)$/.exec(path.toLowerCase())?.[1] ?? '')

export const imageExtensionOf = (mimeType: string): string =>
  Object.entries(types).find(([, type]) => type === mimeType)?.[0] ?? 'png'

/** Of one that is attached to a prompt. */
export const MAX_ATTACHED_IMAGE_BYTES = 8 * 1024 * 1024
export const IMAGE_TOO_LARGE = 'Image is too large. The current limit is 8 MB.'
