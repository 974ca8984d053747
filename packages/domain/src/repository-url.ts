declare const URL: new (text: string) => { hostname: string; pathname: string }

/** The trimmed URL of a repository. Git would take one that begins with a hyphen for an option, and wait for ever for
 * what comes out of an open file ("fd::17"). */
export function checkedRepositoryUrl(url: string): string {
  const text = url.trim()
  if (/^(-|fd::)|[\u0000-\u001f\u007f]/i.test(text))
    throw new Error('Repository URL contains unsupported characters.')
  return text
}

/** The form in which two addresses of one repository are equal, whatever their scheme, letter case and ending. */
export function normalizeRepositoryUrl(url: string): string {
  const text = withoutSuffix(url.trim().replace(/[?#].*$/s, ''))
  const scpLike = /^(?:ssh:\/\/)?git@([^:/]+)[:/](.*)$/is.exec(text)
  if (scpLike) return `${scpLike[1]}/${withoutSuffix(scpLike[2]!)}`.toLowerCase()
  try {
    const { hostname, pathname } = new URL(text)
    return `${hostname}/${withoutSuffix(pathname.replace(/^\/+/, ''))}`.toLowerCase()
  } catch {
    return withoutSuffix(text).toLowerCase()
  }
}

function withoutSuffix(text: string): string {
  let end = /\.git$/i.test(text) ? text.length - 4 : text.length
  while (text[end - 1] === '/') end--
  return text.slice(0, end)
}
