import path from 'node:path'

/** Whether a path is a folder itself or lies in it, by the names alone: whoever must not follow a link resolves both
 * before. A name may begin with two dots. */
export function isPathInside(folder: string, file: string, rules: path.PlatformPath = path): boolean {
  const way = rules.relative(folder, file)
  return way !== '..' && !way.startsWith(`..${rules.sep}`) && !rules.isAbsolute(way)
}
