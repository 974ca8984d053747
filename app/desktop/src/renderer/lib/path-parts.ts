/** Begins a whole path of Windows: "C:\code" or "\\server\code". Elsewhere a backslash can belong to a name. */
const WINDOWS_PATH = /^([a-z]:|\\)\\/i

export const separatorOf = (path: string): string => (WINDOWS_PATH.test(path) ? '\\' : '/')

/** The folder with what separates it, and the name. */
export function splitPath(path: string): [folder: string, name: string] {
  const nameAt = Math.max(path.lastIndexOf('/'), path.lastIndexOf(separatorOf(path))) + 1
  return [path.slice(0, nameAt), path.slice(nameAt)]
}

/** Windows' Explorer copies paths with quotation marks around them. */
export const unquotedPath = (text: string): string => text.replace(/^\s*"(.*)"\s*$/, '$1')
