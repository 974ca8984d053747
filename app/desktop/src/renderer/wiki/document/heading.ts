import { decoded } from './reference.ts'

/** Finds the heading for a link such as "#set-up". The name of a heading is derived from its text, as on other sites
 * that render Markdown. A second heading with the same text is "#set-up-1". */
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

/** Merges adjacent hyphens, because not every author writes one for each removed character. */
const nameOf = (text: string): string =>
  text
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}_\s-]/gu, '')
    .replace(/[\s-]+/g, '-')
    .replace(/^-|-$/g, '')
