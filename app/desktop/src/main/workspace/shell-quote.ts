/** Quotes a text so that a POSIX shell reads it as a single word. */
export function shellQuoteForRemoteCommand(argument: string): string {
  // A shell drops NUL characters. The command would then use another path than the one that was checked.
  if (argument.includes('\0')) throw new Error('Remote commands cannot hold a NUL character.')
  return `'${argument.replaceAll("'", `'\\''`)}'`
}
