/** Files under Git LFS. Git itself holds only a few lines that tell which content is meant. */
import { dirname } from 'node:path'
import { runGitInBareCache } from '../workspace/git/bare-cache.ts'
import { runGitForBytes } from '../workspace/git/run.ts'

/** No pointer is as long. */
export const LFS_POINTER_LIMIT = 1024
const MAX_DOWNLOAD_MS = 30_000

interface LfsPointer {
  text: string
  /** Of the content. */
  size: number
}

export function readLfsPointer(content: Buffer): LfsPointer | undefined {
  const text = content.toString('utf8')
  const size = /^version https:\/\/git-lfs\.github\.com\/spec\/v1\n(?:.*\n)*?size (\d+)\n/.exec(text)?.[1]
  return size === undefined ? undefined : { text, size: Number(size) }
}

/** By cache, until when its server is not asked again. Else each picture of a document would wait for one that keeps
 * silent, as those of companies do for people at home. */
const unresponsiveServers = new Map<string, number>()
const UNRESPONSIVE_MS = 60_000

/** From the cache, or from the server the first time. */
export async function readLfsContent(
  cachePath: string,
  revision: string,
  { text, size }: LfsPointer,
): Promise<Buffer> {
  if (Date.now() < (unresponsiveServers.get(cachePath) ?? 0)) throw new Error(unavailable)
  // A repository can name a server of its own. Git LFS looks for it in the files of a checkout.
  const ownServer = ['config', `--blob=${revision}:.lfsconfig`, 'lfs.url']
  const server = await runGitInBareCache(cachePath, ownServer).then(
    ({ stdout }) => ['-c', `lfs.url=${stdout.trim()}`],
    () => [],
  )
  const args = ['--git-dir', cachePath, ...server, 'lfs', 'smudge']
  const signal = AbortSignal.timeout(MAX_DOWNLOAD_MS)
  try {
    const { stdout } = await runGitForBytes(args, dirname(cachePath), { input: text, signal })
    // The user's settings can keep Git LFS from downloading: it then answers the pointer.
    if (stdout.length !== size) throw new Error(unavailable)
    return stdout
  } catch (error) {
    if (signal.aborted) unresponsiveServers.set(cachePath, Date.now() + UNRESPONSIVE_MS)
    throw error
  }
}

const unavailable = 'The file could not be fetched from Git LFS.'
