/** Version 0.1.75 copied the user's settings into the files that the agent's own tools write. Takes those copies out again:
 * otherwise they would count as the agent's own settings, and an old proxy or address of the user's would win for good. */
import { entriesOf } from './logins.ts'

export const legacyCopyMarker = '# Settings of your user. What you change here is lost.\n'

/** Removes copied settings of npm or pip from a file. What was copied is not known exactly where the file still has the
 * mark: then one setting of each name goes. */
export function removeCopiedSettings(current: string, copied: string): string {
  const isMarked = current.startsWith(legacyCopyMarker)
  const identify = (text: string) => {
    let section = ''
    return entriesOf(text.replace(legacyCopyMarker, '')).map((entry) => {
      if (entry.startsWith('[')) section = entry
      const [name = ''] = entry.split('=')
      return { entry, id: section + (isMarked ? name : entry).replace(/[\s"]/g, '') }
    })
  }
  const ids = identify(copied).map(({ id }) => id)
  const all = identify(current)
  // Each one only as often as it was copied. Further ones are the agent's.
  const kept = all.filter(({ entry, id }) => {
    const index = entry.startsWith('[') ? -1 : ids.indexOf(id)
    if (index >= 0) ids.splice(index, 1)
    return index < 0
  })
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
