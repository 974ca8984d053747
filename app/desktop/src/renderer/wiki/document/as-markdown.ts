import type { WikiDocumentSource } from './source.ts'

export const isImagePath = (filePath: string): boolean =>
  /\.(avif|gif|ico|jpe?g|png|svg|webp)$/i.test(filePath)

/** True for plain text files, whose lines can be as long as a paragraph. */
export const isPlainText = (filePath: string): boolean => /(\.(txt|text)|(^|\/)[^./]+)$/i.test(filePath)

/** Converts a document to Markdown: an image to an image tag, other formats to a code block. */
export function asMarkdown({ filePath, content }: WikiDocumentSource): string {
  if (/\.(md|markdown|mdx)$/i.test(filePath)) return content
  if (!isImagePath(filePath)) return `    ${content.replace(/\r\n?|\n/g, '\n    ')}`
  const name = filePath.split('/').at(-1)!
  return `<img src="${encodeURIComponent(name)}" alt="${name.replaceAll('"', '')}">`
}
