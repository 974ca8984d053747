import { createHash } from 'node:crypto'
import { mkdir, readFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { createKeyedChain } from '@quillmere/domain/concurrency'
import { checkedRepositoryUrl } from '@quillmere/domain/repository-url'
import { writeFileSafely } from '../../shell/write-file.ts'
import { retryOnStaleLock } from './locks.ts'
import { type GitOptions, runGit } from './run.ts'

/** A text as part of a file name; may come out empty. */
export const cacheSlug = (text: string): string =>
  text
    .trim()
    .replace(/[^\w.-]+/g, '-')
    .replace(/^-+|-+$/g, '')

/** Where a folder keeps the cache of one repository. Under another address or name a project gets a new one. */
export function bareCachePath(folder: string, slug: string, repositoryUrl: string): string {
  const hash = createHash('sha256').update(repositoryUrl).digest('hex').slice(0, 16)
  return join(folder, `${slug || 'project'}-${hash}.git`)
}

/** Runs Git on a cache. */
export const runGitInBareCache = (path: string, args: string[], options?: GitOptions) =>
  runGit(['--git-dir', path, ...args], dirname(path), options)

// Side by side they would fail on each other's locks.
const runExclusive = createKeyedChain()

/** Makes the cache if there is none and brings all branches of its remote up to date. */
export async function updateBareCache(path: string, repositoryUrl: string): Promise<void> {
  await layOut(path, repositoryUrl)
  await runExclusive(path, () => fetchBranches(path, repositoryUrl))
}

/** Makes the cache if there is none, and fetches only into one that holds no branch yet. Does not wait for a fetch
 * that is under way if there is something to read. */
export async function ensureBareCache(path: string, repositoryUrl: string): Promise<void> {
  await layOut(path, repositoryUrl)
  if (await holdsBranches(path)) return
  await runExclusive(path, async () => {
    if (!(await holdsBranches(path))) await fetchBranches(path, repositoryUrl)
  })
}

async function holdsBranches(path: string): Promise<boolean> {
  const args = ['for-each-ref', '--count=1', '--format=%(refname)', 'refs/remotes/origin']
  return (await runGitInBareCache(path, args)).stdout !== ''
}

/** A fetch whose connection has died without a word would hold up everybody who asks for this repository. */
const MAX_FETCH_MS = 30 * 60_000

async function fetchBranches(path: string, repositoryUrl: string): Promise<void> {
  await retryOnStaleLock({ location: { kind: 'local' }, path }, async () => {
    // An agent may have written there while this waited for its turn.
    await layOut(path, repositoryUrl)
    const signal = AbortSignal.timeout(MAX_FETCH_MS)
    const args = ['fetch', '--prune', 'origin', '+refs/heads/*:refs/remotes/origin/*']
    await runGitInBareCache(path, args, { signal }).catch((error) => {
      // Nobody has cancelled anything.
      throw signal.aborted ? new Error('The repository could not be fetched within 30 minutes.') : error
    })
  })
}

/** A bare repository is two folders, a HEAD and its settings. The settings are ours alone: agents work in some caches,
 * and Git runs commands that it finds in there. */
async function layOut(path: string, repositoryUrl: string): Promise<void> {
  const url = checkedRepositoryUrl(repositoryUrl)
  await Promise.all(['objects', 'refs'].map((folder) => mkdir(join(path, folder), { recursive: true })))
  await keepFile(join(path, 'config'), settings(url))
  await keepFile(join(path, 'HEAD'), 'ref: refs/heads/main\n')
}

const settings = (url: string) => `[core]
	repositoryformatversion = 0
	bare = true
	hooksPath = /dev/null
[remote "origin"]
	url = "${url.replace(/["\\]/g, '\\$&')}"
`

async function keepFile(path: string, content: string): Promise<void> {
  if ((await readFile(path, 'utf8').catch(() => '')) !== content) await writeFileSafely(path, content)
}
