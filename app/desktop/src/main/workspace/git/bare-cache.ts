import { createHash } from 'node:crypto'
import { mkdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { createKeyedChain } from '@quillmere/domain/order'
import { checkedRepositoryUrl } from '@quillmere/domain/repository-url'
import { pastStaleLocks } from './locks.ts'
import { runGit } from './run.ts'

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
export const runGitInBareCache = (path: string, args: string[]) =>
  runGit(['--git-dir', path, ...args], dirname(path))

// Side by side they would fail on each other's locks.
const inTurn = createKeyedChain()

/** Makes the cache if there is none and brings all branches of its remote up to date. */
export const updateBareCache = (path: string, repositoryUrl: string): Promise<void> =>
  inTurn(path, async () => {
    const url = checkedRepositoryUrl(repositoryUrl)
    const git = (args: string[]) =>
      pastStaleLocks({ kind: 'local' }, undefined, () => runGitInBareCache(path, args))
    await mkdir(dirname(path), { recursive: true })
    // Also finishes one that was made by half.
    await runGit(['init', '--quiet', '--bare', '--', path], dirname(path))
    await git(['remote', 'set-url', '--', 'origin', url]).catch(() =>
      git(['remote', 'add', '--', 'origin', url]),
    )
    await git(['fetch', '--prune', 'origin', '+refs/heads/*:refs/remotes/origin/*'])
  })
