import type { LocatedPath } from '../location.ts'
import { retryOnStaleLock } from './locks.ts'
import { type GitOptions, gitAt, gitQuery } from './run.ts'
import { stoppable } from './steps.ts'

interface Remote {
  name: string
  /** What its settings fetch into remote-tracking refs. */
  refspecs: string[]
  /** The user has taken it out of what fetches every remote. */
  skipped: boolean
}

/** Brings the remote-tracking refs of origin up to date. Whoever has asked for the settings of the remotes already gives
 * the answer. */
export async function fetchOriginRefs(
  checkout: LocatedPath,
  options: GitOptions = {},
  settings?: string,
): Promise<{ hasFetched: (branch: string) => boolean }> {
  const remotes = settings ? parseRemotes(settings) : await readRemotes(checkout)
  const origin = remotes.find(({ name }) => name === 'origin')
  const refspecs = trackingRefspecs(origin)
  await fetchRefs(checkout, 'origin', refspecs, options)
  return { hasFetched: (branch) => refspecs.some((spec) => fetches(spec, `refs/heads/${branch}`)) }
}

/** The same for every remote. All are tried before the first failure counts. */
export async function fetchAllRefs(checkout: LocatedPath, options: GitOptions = {}): Promise<void> {
  const failures: unknown[] = []
  for (const remote of await readRemotes(checkout))
    if (!remote.skipped)
      await fetchRefs(checkout, remote.name, trackingRefspecs(remote), options).catch((error) =>
        failures.push(error),
      )
  if (failures.length > 0) throw failures[0]
}

/** Brings one branch of origin here, or all for "*", whatever the settings fetch. False when origin lacks it, or when there
 * is no origin. Only Git can say that: one that is out of reach may have it. */
export const fetchOriginBranch = (checkout: LocatedPath, branch: string): Promise<boolean> =>
  fetchRefs(checkout, 'origin', [`+refs/heads/${branch}:refs/remotes/origin/${branch}`]).then(
    () => true,
    (error) => {
      if (/couldn't find remote ref|'origin' does not appear to be a git repo/i.test(error.message))
        return false
      throw error
    },
  )

/** Every fetch names what it brings and where to. Left to the settings it would prune, and overwrite, whatever they map:
 * with tags, notes or branches mapped one to one the user's own ones that were never pushed. */
async function fetchRefs(
  checkout: LocatedPath,
  remote: string,
  refspecs: string[],
  options: GitOptions = {},
): Promise<void> {
  const how = ['--progress', '--prune', '--no-recurse-submodules', '--refmap=']
  const { onProgress, reportRemaining } = boundedProgress(options.onProgress)
  const fetch = (...more: string[]) =>
    gitAt(
      checkout,
      ['fetch', ...how, ...more, '--', remote, ...refspecs],
      stoppable({ ...options, onProgress }),
    )
  await retryOnStaleLock(checkout, () =>
    fetch().catch((error) => {
      // All others have come along, and branches are what is needed here.
      if (!/would clobber existing tag/.test(error.message)) throw error
      return fetch('--no-tags')
    }),
  )
  reportRemaining()
}

const MAX_TOLD_REFS = 20

/** Git tells of each branch, and there may be thousands. */
function boundedProgress(tell: (line: string) => void = () => {}) {
  let refs = 0
  return {
    onProgress(line: string) {
      if (!line.includes(' -> ') || ++refs <= MAX_TOLD_REFS) tell(line)
    },
    reportRemaining() {
      if (refs > MAX_TOLD_REFS) tell(`... and ${refs - MAX_TOLD_REFS} more.`)
    },
  }
}

/** Asks for the settings of the remotes, and whether origin is kept (`origin.ts`). Git fails when there are none. */
export const remotesArgs = [
  'config',
  '-z',
  '--get-regexp',
  '^remote[.].+[.](url|fetch|skipfetchall|skipdefaultupdate|quillmerekept)$',
]

const readRemotes = (checkout: LocatedPath): Promise<Remote[]> =>
  gitQuery(checkout, remotesArgs).then(
    ({ stdout }) => parseRemotes(stdout),
    () => [],
  )

function parseRemotes(settings: string): Remote[] {
  const remotes = new Map<string, Remote>()
  for (const setting of settings.split('\0')) {
    const [, name, key, value = 'true'] = /^remote\.([^\n]+)\.(\w+)(?:\n(.*))?$/s.exec(setting) ?? []
    if (!name) continue
    const remote = remotes.get(name) ?? { name, refspecs: [], skipped: false }
    remotes.set(name, remote)
    if (key === 'fetch') remote.refspecs.push(value)
    else if (key!.startsWith('skip')) remote.skipped = !/^(false|no|off|0|)$/i.test(value)
  }
  return [...remotes.values()]
}

function trackingRefspecs({ name, refspecs }: Remote = { name: 'origin', refspecs: [], skipped: false }) {
  const tracking = refspecs.filter((spec) => /:refs\/remotes\//.test(spec))
  // Those that begin with "^" leave something out.
  return tracking.length > 0
    ? [...tracking, ...refspecs.filter((spec) => spec.startsWith('^'))]
    : [`+refs/heads/*:refs/remotes/${name}/*`]
}

function fetches(spec: string, ref: string): boolean {
  const [source = ''] = spec.replace(/^\+/, '').split(':')
  const [start = '', end] = source.split('*')
  return end === undefined ? source === ref : ref.startsWith(start) && ref.endsWith(end)
}
