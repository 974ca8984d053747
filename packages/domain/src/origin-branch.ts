/** The checked name "origin/<branch>" of a branch operation's target. */
export function normalizeOriginRemoteBranch(value: string): string {
  const name = value
    .trim()
    .replace(/^refs\/remotes\//, '')
    .replace(/^remotes\//, '')
  if (!name.startsWith('origin/') || name === 'origin/HEAD')
    throw new Error('Choose a target branch under origin.')
  const branch = name.slice('origin/'.length)
  const wrongPart = branch
    .split('/')
    .some((part) => part === '' || part.startsWith('.') || part.endsWith('.lock'))
  if (wrongPart || branch === '@' || branch.endsWith('.') || /\.\.|@\{|[\s~^:?*[\\]/.test(branch))
    throw new Error('Target branch contains unsupported characters.')
  return name
}

/** "main" for "origin/main", "refs/heads/main" and "refs/remotes/origin/main". */
export const plainBranchName = (name: string): string =>
  name
    .trim()
    .replace(/^refs\/remotes\/origin\//, '')
    .replace(/^refs\/heads\//, '')
    .replace(/^origin\//, '')
