import path from 'node:path'

/** Returns true if a path is the folder itself or inside it. Compares the paths only: where links must not lead
 * outside, resolve both paths first. A file name may begin with two dots. */
export function isPathInside(folder: string, file: string, rules: path.PlatformPath = path): boolean {
  const way = rules.relative(folder, file)
  return way !== '..' && !way.startsWith(`..${rules.sep}`) && !rules.isAbsolute(way)
}
