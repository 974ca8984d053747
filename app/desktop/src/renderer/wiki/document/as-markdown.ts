import type { WikiDocumentSource } from './source.ts'

export const isImagePath = (filePath: string): boolean =>
  /\.(avif|gif|ico|jpe?g|png|svg|webp)$/i.test(filePath)

/** Text without a format, whose lines may be as long as a paragraph. */
export const isPlainText = (filePath: string): boolean => /(\.(txt|text)|(^|\/)[^./]+)$/i.test(filePath)

/** Markdown that shows a document: an image as itself, and text in any other format as code. */
export function asMarkdown({ filePath, content }: WikiDocumentSource): string {
  if (/\.(md|markdown|mdx)$/i.test(filePath)) return content
  if (!isImagePath(filePath)) return `    ${content.replace(/\r\n?|\n/g, '\n    ')}`
  const name = filePath.split('/').at(-1)!
  return `<img src="${encodeURIComponent(name)}" alt="${name.replaceAll('"', '')}">`
}
