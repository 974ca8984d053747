import { splitPath } from '../../lib/path-parts.ts'

const languages = new Map([
  ['css', 'CSS'],
  ['html', 'HTML'],
  ['js', 'JavaScript'],
  ['mjs', 'JavaScript'],
  ['json', 'JSON'],
  ['jsx', 'JSX'],
  ['md', 'Markdown'],
  ['ts', 'TypeScript'],
  ['tsx', 'TSX'],
  ['txt', 'Text'],
  ['yaml', 'YAML'],
  ['yml', 'YAML'],
])

export function inferLanguageLabel(path: string): string {
  const [, name] = splitPath(path)
  const extension = name.includes('.') ? name.slice(name.lastIndexOf('.') + 1).toLowerCase() : ''
  return extension ? (languages.get(extension) ?? extension.toUpperCase()) : 'Text'
}

export function formatFileSize(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`
  if (bytes < 1024 ** 2) return `${(bytes / 1024).toFixed(1)} KB`
  return `${(bytes / 1024 ** 2).toFixed(1)} MB`
}
