/** Files under Git LFS. Git itself holds only a few lines that tell which content is meant. */
import { dirname } from 'node:path'
import { runGitInBareCache } from '../workspace/git/bare-cache.ts'
import { runGitForBytes } from '../workspace/git/run.ts'

/** No pointer is as long. */
export const LFS_POINTER_LIMIT = 1024
const LONGEST_DOWNLOAD_MS = 30_000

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

/** From the cache, or from the server the first time. */
export async function readLfsContent(
  cachePath: string,
  revision: string,
  { text }: LfsPointer,
): Promise<Buffer> {
  // A repository can name a server of its own. Git LFS looks for it in the files of a checkout.
  const server = await runGitInBareCache(cachePath, [
    'config',
    `--blob=${revision}:.lfsconfig`,
    'lfs.url',
  ]).then(
    ({ stdout }) => ['-c', `lfs.url=${stdout.trim()}`],
    () => [],
  )
  const args = ['--git-dir', cachePath, ...server, 'lfs', 'smudge']
  const signal = AbortSignal.timeout(LONGEST_DOWNLOAD_MS)
  return (await runGitForBytes(args, dirname(cachePath), { input: text, signal })).stdout
}
