import path from 'node:path'

/** Returns true if `file` is the folder itself or inside it. Compares only the paths. To detect links that lead out of
 * the folder, resolve both paths before the call. A file whose name begins with two dots, such as "..notes", can be
 * inside, too. */
export function isPathInside(folder: string, file: string, rules: path.PlatformPath = path): boolean {
  const relativePath = rules.relative(folder, file)
  return (
    relativePath !== '..' && !relativePath.startsWith(`..${rules.sep}`) && !rules.isAbsolute(relativePath)
  )
}
