import { realpath } from 'node:fs/promises'
import path, { posix } from 'node:path'
import { isPathInside } from '../../shell/path-inside.ts'
import type { LocatedPath } from '../location.ts'

const outside = 'File path is outside the selected directory.'

export interface ContainedPath {
  absolutePath: string
  /** Path relative to the worktree, with "/" as separator. Empty if it is the worktree's own folder. */
  relativePath: string
}

/** Resolves a path from the page to a path inside the worktree. A leading slash is ignored. Fails if the path is
 * outside. */
export function resolveWorktreeChildPath(
  worktree: LocatedPath,
  requestedPath: string,
  allowRoot: boolean,
): ContainedPath {
  const { location, path: worktreePath } = worktree
  if (requestedPath.includes('\0')) throw new Error('Invalid file path.')
  const rules = location.kind === 'ssh' ? posix : path
  const root = rules.resolve(worktreePath)
  const absolutePath = rules.resolve(root, requestedPath.replace(/^[\\/]+/, ''))
  const relativePath = rules.relative(root, absolutePath)
  if (!isPathInside(root, absolutePath, rules) || (relativePath === '' && !allowRoot))
    throw new Error(outside)
  return { absolutePath, relativePath: relativePath.replaceAll(rules.sep, '/') }
}

/** Returns a path with all links resolved. Fails if the result is outside the worktree. */
export async function resolveLocalPathInsideWorktree(
  worktreePath: string,
  absolutePath: string,
): Promise<string> {
  const paths = [realpath(worktreePath), realpath(absolutePath)] as const
  const [root, real] = await Promise.all(paths).catch((error) => {
    throw ['ENOENT', 'ENOTDIR'].includes(error.code) ? new Error('This path does not exist.') : error
  })
  if (!isPathInside(root, real)) throw new Error(outside)
  return real
}
