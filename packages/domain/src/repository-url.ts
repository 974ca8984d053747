/** The trimmed URL of a repository. Git would take one that begins with a hyphen for an option, and wait for ever for
 * what comes out of an open file ("fd::17"). */
export function checkedRepositoryUrl(url: string): string {
  const text = url.trim()
  if (/^(-|fd::)|[\u0000-\u001f\u007f]/i.test(text))
    throw new Error('Repository URL contains unsupported characters.')
  return text
}

/** The form in which two addresses of one repository are equal, whatever their scheme, user, port, letter case and
 * ending: the host, a slash and the path. */
export function normalizeRepositoryUrl(url: string): string {
  const trimmed = url.trim()
  // Git takes both kinds of strokes in a path of Windows.
  const plain = /^([a-z]:)?\\|^[a-z]:\//i.test(trimmed) ? trimmed.replaceAll('\\', '/') : trimmed
  const text = withoutSuffix(plain.replace(/[?#].*$/s, ''))
  // "me@host:path", which no drive of Windows is.
  const [, scpHost, scpPath = ''] = /^(?:[^@/:]+@)?([^:/\s]{2,}):(?!:|\/\/)(.*)$/s.exec(text) ?? []
  if (scpHost) return oneHost(scpHost, scpPath)
  const [, host, path = ''] = /^[a-z][\w+.-]+:\/\/(?:[^@/]*@)?([^:/]*)[^/]*(.*)$/is.exec(text) ?? []
  return host === undefined ? text.toLowerCase() : oneHost(host, path)
}

/** Some services take SSH under another name and path than HTTPS. */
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
