/** Version 0.1.75 copied the user's settings into the files that the agent's own tools write. Takes those copies out again:
 * otherwise they would count as the agent's own settings, and an old proxy or address of the user's would win for good. */
import { entriesOf } from './logins.ts'

export const earlierMark = '# Settings of your user. What you change here is lost.\n'

/** For settings of npm and pip. A tool that has written the file since has dropped the mark; then only what the user still
 * has counts as copied. */
export function withoutEarlierCopy(current: string, settings: string): string {
  const isMarked = current.startsWith(earlierMark)
  const identify = (text: string) => {
    let section = ''
    return entriesOf(text.replace(earlierMark, '')).map((entry) => {
      if (entry.startsWith('[')) section = entry
      const [name = ''] = entry.split('=')
      return { entry, id: section + (isMarked ? name : entry).replace(/\s/g, '') }
    })
  }
  const copied = new Set(identify(settings).map(({ id }) => id))
  const all = identify(current)
  // A second setting of the same name was added by the agent.
  const kept = all.filter(({ entry, id }) => entry.startsWith('[') || !copied.delete(id))
  if (!isMarked && kept.length === all.length) return current
  // With nothing but names of sections the file would still count as the agent's own.
  const isEmpty = kept.every(({ entry }) => entry.startsWith('['))
  return isEmpty ? '' : kept.map(({ entry }) => `${entry}\n`).join('')
}

/** The copied ones stand in quotes and directly below a section's name. Git itself writes no quotes around them. */
export const withoutEarlierGitCopy = (copied: RegExp) => (current: string) =>
  current
    .replace(/^(\[(\S+?)(?: "(.*)")?\]\n)\t(\S+) = ".*"\n/gm, (all, header, section, subsection, name) =>
      copied.test([section, subsection, name].filter(Boolean).join('.')) ? header : all,
    )
    // Sections without settings.
    .replace(/^\[.*\]\n(?=\[|(?![\s\S]))/gm, '')
