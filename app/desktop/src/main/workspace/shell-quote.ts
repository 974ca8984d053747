/** One word of a POSIX shell, whatever it holds. */
export function shellQuoteForRemoteCommand(argument: string): string {
  // Shells leave it out, and so make another path of the one that was checked.
  if (argument.includes('\0')) throw new Error('Remote commands cannot hold a NUL character.')
  return `'${argument.replaceAll("'", `'\\''`)}'`
}
