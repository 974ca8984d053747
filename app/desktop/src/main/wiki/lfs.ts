/** Reads files stored with Git LFS. For such a file, Git itself contains only a pointer: a few lines that identify the
 * content. */
import { dirname } from 'node:path'
import { runGitInBareCache } from '../workspace/git/bare-cache.ts'
import { runGitForBytes } from '../workspace/git/run.ts'

/** Maximum size of a pointer in bytes. A larger file is no pointer. */
export const LFS_POINTER_LIMIT = 1024
const MAX_DOWNLOAD_MS = 30_000

interface LfsPointer {
  text: string
  /** Size of the content in bytes. */
  size: number
}

export function readLfsPointer(content: Buffer): LfsPointer | undefined {
  const text = content.toString('utf8')
  const size = /^version https:\/\/git-lfs\.github\.com\/spec\/v1\n(?:.*\n)*?size (\d+)\n/.exec(text)?.[1]
  return size === undefined ? undefined : { text, size: Number(size) }
}

/** Maps a bare clone's path to the time until which no requests are sent to its LFS server. Otherwise each image of a
 * document would wait for a server that does not respond, such as a company's server when the user works from home. */
const unresponsiveServers = new Map<string, number>()
const UNRESPONSIVE_MS = 60_000

/** Returns the content that a pointer stands for. It is downloaded the first time and then read from the bare clone. */
export async function readLfsContent(
  cachePath: string,
  revision: string,
  { text, size }: LfsPointer,
): Promise<Buffer> {
  if (Date.now() < (unresponsiveServers.get(cachePath) ?? 0)) throw new Error(unavailable)
  // A repository can specify its own LFS server in `.lfsconfig`. Git LFS reads that file only in a checkout, so pass
  // the server's address as a setting.
  const ownServer = ['config', `--blob=${revision}:.lfsconfig`, 'lfs.url']
  const server = await runGitInBareCache(cachePath, ownServer).then(
    ({ stdout }) => ['-c', `lfs.url=${stdout.trim()}`],
    () => [],
  )
  const args = ['--git-dir', cachePath, ...server, 'lfs', 'smudge']
  const signal = AbortSignal.timeout(MAX_DOWNLOAD_MS)
  try {
    const { stdout } = await runGitForBytes(args, dirname(cachePath), { input: text, signal })
    // If the user's settings disable LFS downloads, Git LFS returns the pointer instead of the content.
    if (stdout.length !== size) throw new Error(unavailable)
    return stdout
  } catch (error) {
    if (signal.aborted) unresponsiveServers.set(cachePath, Date.now() + UNRESPONSIVE_MS)
    throw error
  }
}

const unavailable = 'The file could not be fetched from Git LFS.'
