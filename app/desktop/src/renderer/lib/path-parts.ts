/** Matches the beginning of an absolute Windows path: "C:\code" or "\\server\code". Only in such a path does a
 * backslash separate folders. On other systems it can be part of a name. */
const WINDOWS_PATH = /^([a-z]:|\\)\\/i

export const separatorOf = (path: string): string => (WINDOWS_PATH.test(path) ? '\\' : '/')

/** Splits a path into the folder, with the separator at its end, and the name. */
export function splitPath(path: string): [folder: string, name: string] {
  const nameAt = Math.max(path.lastIndexOf('/'), path.lastIndexOf(separatorOf(path))) + 1
  return [path.slice(0, nameAt), path.slice(nameAt)]
}

/** Removes the quotation marks that Windows Explorer adds to copied paths. */
export const unquotedPath = (text: string): string => text.replace(/^\s*"(.*)"\s*$/, '$1')
