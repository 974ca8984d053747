/** Quotes any text as a single word for a POSIX shell. */
export function shellQuoteForRemoteCommand(argument: string): string {
  // Shells drop NUL characters, so the command would use another path than the one that was checked.
  if (argument.includes('\0')) throw new Error('Remote commands cannot hold a NUL character.')
  return `'${argument.replaceAll("'", `'\\''`)}'`
}
