import { lstat, readFile, readlink } from 'node:fs/promises'
import { maxUntrackedDiffBytes } from '../git/new-files.ts'
import type { LocatedPath } from '../location.ts'
import { runSshScript } from '../ssh.ts'
import { readableText } from './readable-text.ts'

/** Content of an untracked file. For a link, `text` is its target. The target itself is not read, because it may be a
 * private key or a device. */
export type NewFile =
  | { kind: 'text' | 'link'; text: string }
  | { kind: 'large'; sizeBytes: number }
  | { kind: 'binary' | 'other' }

export const readNewFile = async ({ location, path }: LocatedPath): Promise<NewFile> =>
  location.kind === 'ssh' ? readOnHost(location.target, path) : readHere(path)

async function readHere(path: string): Promise<NewFile> {
  const entry = await lstat(path)
  if (entry.isSymbolicLink()) return { kind: 'link', text: await readlink(path) }
  if (!entry.isFile()) return { kind: 'other' }
  if (entry.size > maxUntrackedDiffBytes) return { kind: 'large', sizeBytes: entry.size }
  return textOrBinary(await readableText(await readFile(path)))
}

const textOrBinary = (text: string): NewFile =>
  text.includes('\0') ? { kind: 'binary' } : { kind: 'text', text }

const script = `if [ -h "$1" ]; then echo link; readlink -- "$1"
elif [ ! -f "$1" ]; then echo other
else
  size=$(wc -c < "$1")
  if [ "$size" -gt ${maxUntrackedDiffBytes} ]; then echo large; echo "$size"; else echo text; cat < "$1"; fi
fi`

async function readOnHost(target: string, path: string): Promise<NewFile> {
  const { stdout } = await runSshScript(target, script, [path], { timeoutMs: 30_000 })
  const [kind] = stdout.split('\n', 1)
  const rest = stdout.slice(kind!.length + 1)
  if (kind === 'link') return { kind, text: rest.replace(/\n$/, '') }
  if (kind === 'large') return { kind, sizeBytes: Number(rest) }
  return kind === 'text' ? textOrBinary(rest) : { kind: 'other' }
}
