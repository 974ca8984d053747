import { createHash } from 'node:crypto'
import { mkdir, readFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { createKeyedChain } from '@quillmere/domain/concurrency'
import { checkedRepositoryUrl } from '@quillmere/domain/repository-url'
import { writeFileSafely } from '../../shell/write-file.ts'
import { retryOnStaleLock } from './locks.ts'
import { type GitOptions, runGit } from './run.ts'

/** Returns a text with the characters that are not safe in a file name replaced by hyphens. The result may be empty. */
export const cacheSlug = (text: string): string =>
  text
    .trim()
    .replace(/[^\w.-]+/g, '-')
    .replace(/^-+|-+$/g, '')

/** Returns the path of the local cache of a repository, a bare clone. If the URL or name of a project changes, the
 * project gets a new cache. */
export function bareCachePath(folder: string, slug: string, repositoryUrl: string): string {
  const hash = createHash('sha256').update(repositoryUrl).digest('hex').slice(0, 16)
  return join(folder, `${slug || 'project'}-${hash}.git`)
}

export const runGitInBareCache = (path: string, args: string[], options?: GitOptions) =>
  runGit(['--git-dir', path, ...args], dirname(path), options)

// Runs one fetch per cache at a time: two at once would fail because each locks refs that the other one updates.
const runExclusive = createKeyedChain()

/** Creates the cache if it does not exist, and fetches all branches of the remote. */
export async function updateBareCache(path: string, repositoryUrl: string): Promise<void> {
  await layOut(path, repositoryUrl)
  await runExclusive(path, () => fetchBranches(path, repositoryUrl))
}

/** Creates the cache if it does not exist. Fetches only if the cache has no branches yet: callers accept outdated
 * branches, so they need not wait for a fetch in progress. */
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

/** Maximum duration of a fetch. Without a limit, a dead connection would block every later request for the same
 * repository. */
const MAX_FETCH_MS = 30 * 60_000

async function fetchBranches(path: string, repositoryUrl: string): Promise<void> {
  await retryOnStaleLock({ location: { kind: 'local' }, path }, async () => {
    // An agent may have changed the cache's settings while this fetch waited for another one, so restore them.
    await layOut(path, repositoryUrl)
    const signal = AbortSignal.timeout(MAX_FETCH_MS)
    const args = ['fetch', '--prune', 'origin', '+refs/heads/*:refs/remotes/origin/*']
    await runGitInBareCache(path, args, { signal }).catch((error) => {
      // Replace the error of the timeout, which would be reported as if the user had cancelled the fetch.
      throw signal.aborted ? new Error('The repository could not be fetched within 30 minutes.') : error
    })
  })
}

/** Creates the files that make a folder a bare repository: two subfolders, HEAD and the settings. Restores the settings
 * if they were changed: agents can write to some caches, and Git runs commands that it finds in the settings. */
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
