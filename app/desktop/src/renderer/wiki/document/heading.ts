import { decoded } from './reference.ts'

/** Returns the heading to which a link such as "#set-up" leads. Names are derived from the headings' texts, as other
 * sites do that show Markdown. If two headings have the same text, the name of the second ends with "-1". */
export function findHeading<Heading extends { textContent: string | null }>(
  headings: Iterable<Heading>,
  hash: string,
): Heading | undefined {
  const wanted = nameOf(decoded(hash.slice(1)) ?? '')
  const counts = new Map<string, number>()
  for (const heading of headings) {
    const name = nameOf(heading.textContent ?? '')
    const count = counts.get(name) ?? 0
    counts.set(name, count + 1)
    if (wanted && wanted === (count ? `${name}-${count}` : name)) return heading
  }
}

/** Replaces several hyphens in a row by a single one. For "A & B", some authors write "a--b" and others "a-b". */
const nameOf = (text: string): string =>
  text
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}_\s-]/gu, '')
    .replace(/[\s-]+/g, '-')
    .replace(/^-|-$/g, '')
