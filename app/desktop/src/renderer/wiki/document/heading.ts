import { decoded } from './reference.ts'

/** The heading that a link like "#set-up" means: by its words, as the places that show Markdown name them. A second one
 * of the same words is "#set-up-1". */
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

/** Not everybody writes a hyphen for each sign that is left out. */
const nameOf = (text: string): string =>
  text
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}_\s-]/gu, '')
    .replace(/[\s-]+/g, '-')
    .replace(/^-|-$/g, '')
