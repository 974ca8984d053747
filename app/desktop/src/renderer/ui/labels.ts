/** Returns two letters as a short label for a project or another record: "QD" for "Quillmere Desktop". */
export function shortLabel(name: string): string {
  const capitals = name.match(/[A-Z]/g) ?? []
  if (capitals.length > 1) return capitals.slice(0, 2).join('')
  const [first, second] = name.split(/[^A-Za-z0-9]+/).filter(Boolean)
  return (first && second ? first[0]! + second[0]! : firstCharacters(name)).toUpperCase()
}

/** Returns the initials of a person, from a name or an e-mail address. */
export function shortUserLabel(value: string): string {
  const text = value.trim()
  if (!text) return 'QM'
  const [first, second] = text.split(/[\s._@-]+/).filter(Boolean)
  return (
    first && second ? firstCharacters(first, 1) + firstCharacters(second, 1) : firstCharacters(text)
  ).toUpperCase()
}

/** Returns the first characters of a text. Splits the text into whole characters, because half of an emoji would be
 * shown as a box. */
const firstCharacters = (text: string, count = 2) => [...text].slice(0, count).join('')

export const clampPercent = (value: unknown): number =>
  typeof value === 'number' && Number.isFinite(value) ? Math.min(100, Math.max(0, Math.round(value))) : 0
