/** Returns the trimmed URL of a repository. Throws for a URL that begins with a hyphen, which Git would take for an
 * option, and for one like "fd::17", from which Git would read an open file descriptor forever. */
export function checkedRepositoryUrl(url: string): string {
  const text = url.trim()
  if (/^(-|fd::)|[\u0000-\u001f\u007f]/i.test(text))
    throw new Error('Repository URL contains unsupported characters.')
  return text
}

/** Returns the host, a slash and the path of a URL. This text is the same for all URLs of a repository, whatever their
 * scheme, user, port, letter case and suffix. */
export function normalizeRepositoryUrl(url: string): string {
  const trimmed = url.trim()
  // On Windows, Git accepts both slashes and backslashes in a path.
  const plain = /^([a-z]:)?\\|^[a-z]:\//i.test(trimmed) ? trimmed.replaceAll('\\', '/') : trimmed
  const text = withoutSuffix(plain.replace(/[?#].*$/s, ''))
  // "me@host:path". The host has at least two characters, so a Windows drive does not match.
  const [, scpHost, scpPath = ''] = /^(?:[^@/:]+@)?([^:/\s]{2,}):(?!:|\/\/)(.*)$/s.exec(text) ?? []
  if (scpHost) return oneHost(scpHost, scpPath)
  const [, host, path = ''] = /^[a-z][\w+.-]+:\/\/(?:[^@/]*@)?([^:/]*)[^/]*(.*)$/is.exec(text) ?? []
  return host === undefined ? text.toLowerCase() : oneHost(host, path)
}

/** Joins host and path. Some services use another host name and path for SSH than for HTTPS: both addresses get the
 * same result. */
function oneHost(host: string, path: string): string {
  const normalized = `${host}/${withoutSuffix(decoded(path).replace(/^\/+/, ''))}`.toLowerCase()
  return normalized
    .replace(/^(?:alt)?ssh\./, '')
    .replace(/^([^/]+)\/scm\/(?=[^/]+\/[^/]+$)/, '$1/')
    .replace(/^([^./]+)\.visualstudio\.com\/(?:defaultcollection\/)?/, 'dev.azure.com/$1/')
    .replace(/^dev\.azure\.com\/v3\//, 'dev.azure.com/')
    .replace(/^(dev\.azure\.com\/[^/]+)\/_git\/([^/]+)$/, '$1/$2/$2')
    .replace(/^(dev\.azure\.com\/[^/]+\/[^/]+)\/_git\//, '$1/')
}

function decoded(path: string): string {
  try {
    return decodeURIComponent(path)
  } catch {
    return path
  }
}

function withoutSuffix(text: string): string {
  let end = /\.git$/i.test(text) ? text.length - 4 : text.length
  while (text[end - 1] === '/') end--
  return text.slice(0, end)
}
