import { decoded } from './reference.ts'

/** Returns the heading to which a link such as "#set-up" leads. As on other sites that show Markdown, the name of a
 * heading is derived from its text. If two headings have the same text, the name of the second ends with "-1". */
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

/** Returns the name that links use for a heading: "a-b" for "A & B". Several hyphens in a row become one, because some
 * authors write "a--b" in their links. */
const nameOf = (text: string): string =>
  text
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}_\s-]/gu, '')
    .replace(/[\s-]+/g, '-')
    .replace(/^-|-$/g, '')
