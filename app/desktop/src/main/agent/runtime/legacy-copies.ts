/** Removes settings that version 0.1.75 copied from the user into the npm, pip and Git settings files of agents.
 * The agent's own settings win over the user's. The old copies would be taken for the agent's own, so an outdated
 * proxy or address would stay forever. */
import { entriesOf } from './logins.ts'

/** First line of a settings file that version 0.1.75 copied from the user. */
export const legacyCopyMarker = '# Settings of your user. What you change here is lost.\n'

/** Beginning of a `.gitconfig` into which version 0.1.75 copied the user's settings. */
export const legacyGitCopyStart = '[core]\n\texcludesfile = "'

/** Returns the npm or pip settings in `current` without those that were copied from the user (`copied`). If the file
 * begins with the marker of version 0.1.75, the exact values of that copy are unknown. Then settings are compared only
 * by name. */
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
  // For each name, remove only as many settings as were copied. The agent has added the others.
  const kept = all.filter(({ entry, id }) => {
    const index = entry.startsWith('[') ? -1 : ids.indexOf(id)
    if (index >= 0) ids.splice(index, 1)
    return index < 0
  })
  if (!isMarked && kept.length === all.length) return current
  // Return an empty text if only section names are left. Otherwise the rest would be taken for the agent's own
  // settings.
  const isEmpty = kept.every(({ entry }) => entry.startsWith('['))
  return isEmpty ? '' : kept.map(({ entry }) => `${entry}\n`).join('')
}

/** Returns a function that removes the copied Git settings from the text of a `.gitconfig`. A copied setting is
 * recognised by its form: directly below a section name and with a quoted value. Git itself doesn't quote such
 * values. */
export const withoutEarlierGitCopy = (copied: RegExp) => (current: string) =>
  current
    .replace(/^(\[(\S+?)(?: "(.*)")?\]\n)\t(\S+) = ".*"\n/gm, (all, header, section, subsection, name) =>
      copied.test([section, subsection, name].filter(Boolean).join('.')) ? header : all,
    )
    // Remove sections without settings.
    .replace(/^\[.*\]\n(?=\[|(?![\s\S]))/gm, '')
