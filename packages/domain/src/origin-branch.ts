/** The checked name "origin/<branch>" of a branch operation's target, which a request may lack. */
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

/** Fails for a working branch that Git cannot have, or would take for an option. */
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

/** "main" for "origin/main", "refs/heads/main" and "refs/remotes/origin/main". */
export const plainBranchName = (name: string): string =>
  name
    .trim()
    .replace(/^refs\/remotes\/origin\//, '')
    .replace(/^refs\/heads\//, '')
    .replace(/^origin\//, '')
