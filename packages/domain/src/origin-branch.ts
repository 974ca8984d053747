/** Returns the target of a branch operation as "origin/<branch>". Throws if the name is missing or invalid. */
export function normalizeOriginRemoteBranch(value: string | undefined): string {
  const name = (value ?? '')
    .trim()
    .replace(/^refs\/remotes\//, '')
    .replace(/^remotes\//, '')
  if (!name.startsWith('origin/') || name === 'origin/HEAD')
    throw new Error('Choose a target branch under origin.')
  if (!isBranchName(name.slice('origin/'.length)))
    throw new Error('Target branch contains unsupported characters.')
  return name
}

/** Throws if Git does not allow the name of a working branch, or would take it for an option. */
export function assertWorkingBranch(name: string): void {
  if (!isBranchName(name.trim()))
    throw new Error(`No branch in Git can be named ${name.trim()}. Choose another working branch.`)
}

function isBranchName(name: string): boolean {
  const wrongPart = name
    .split('/')
    .some((part) => part === '' || part.startsWith('.') || part.endsWith('.lock'))
  return (
    !wrongPart &&
    !name.startsWith('-') &&
    name !== '@' &&
    !name.endsWith('.') &&
    !/\.\.|@\{|[\s~^:?*[\\]/.test(name)
  )
}

/** Returns "main" for "origin/main", "refs/heads/main" and "refs/remotes/origin/main". */
export const plainBranchName = (name: string): string =>
  name
    .trim()
    .replace(/^refs\/remotes\/origin\//, '')
    .replace(/^refs\/heads\//, '')
    .replace(/^origin\//, '')
