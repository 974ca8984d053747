/** Removes the copies of the user's settings that version 0.1.75 wrote into files of the agent's own tools. Otherwise
 * they would count as the agent's own settings, and an outdated proxy or address of the user's would win forever. */
import { entriesOf } from './logins.ts'

export const legacyCopyMarker = '# Settings of your user. What you change here is lost.\n'

/** Removes copied npm or pip settings from a file. If the file still has the legacy marker, the exact copied values
 * are unknown: then one setting of each copied name is removed. */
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
  // Remove each setting only as often as it was copied. Any others are the agent's own.
  const kept = all.filter(({ entry, id }) => {
    const index = entry.startsWith('[') ? -1 : ids.indexOf(id)
    if (index >= 0) ids.splice(index, 1)
    return index < 0
  })
  if (!isMarked && kept.length === all.length) return current
  // Return an empty text if only section names are left. Otherwise the file would still count as the agent's own.
  const isEmpty = kept.every(({ entry }) => entry.startsWith('['))
  return isEmpty ? '' : kept.map(({ entry }) => `${entry}\n`).join('')
}

/** Returns a function that removes copied Git settings. Copied values are quoted and directly below a section name;
 * Git itself doesn't quote such values. */
export const withoutEarlierGitCopy = (copied: RegExp) => (current: string) =>
  current
    .replace(/^(\[(\S+?)(?: "(.*)")?\]\n)\t(\S+) = ".*"\n/gm, (all, header, section, subsection, name) =>
      copied.test([section, subsection, name].filter(Boolean).join('.')) ? header : all,
    )
    // Remove sections without settings.
    .replace(/^\[.*\]\n(?=\[|(?![\s\S]))/gm, '')
