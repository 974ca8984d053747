import { formatPathList } from '@quillmere/domain/text'
import { gitQueryAll } from '../git/query.ts'
import { outputLines } from '../git/refs.ts'
import { committingOptions, gitAt, gitQuery, readingOptions, shellScriptArgs } from '../git/run.ts'
import { failureText, pushStep, stoppable } from '../git/steps.ts'
import type { LocatedPath } from '../location.ts'
import { isAbortError } from '../process.ts'
import { backUpHead } from './backup.ts'
import { commitsFile, knownCommits } from './known-commits.ts'
import { safeGitRefSegment } from './plans.ts'

/** Signs the commits that origin lacks, if the user's Git is set up to sign commits. Agents have no signing keys, so
 * their commits are unsigned. Signing replaces a commit and all later ones. If that would replace merges or other
 * people's commits, nothing is signed. */
export async function signCommits(
  worktree: LocatedPath,
  taskId: string | undefined,
  branch: string,
): Promise<void> {
  const [isSigningEnabled] = await gitQueryAll(worktree, [
    ['config', '--type=bool', '--get', 'commit.gpgSign'],
  ])
  if (isSigningEnabled?.trim() !== 'true') return
  const { stdout } = await gitQuery(worktree, [
    'log',
    '--format=raw',
    'HEAD',
    '--not',
    '--remotes=origin',
    '--',
  ])
  const commits = stdout
    .split(/^(?=commit )/m)
    .filter(Boolean)
    .map(parseCommit)
  const rewritten = commits.slice(0, commits.findLastIndex(({ isSigned }) => !isSigned) + 1)
  const [head] = rewritten
  const base = rewritten.at(-1)?.parents[0]
  if (!head) return
  const { made } = await knownCommits(worktree, taskId, branch)
  if (!base || !rewritten.every(({ id, parents }) => made.has(id) && parents.length === 1)) {
    const names = rewritten.filter(({ isSigned }) => !isSigned).map(({ name }) => name)
    const message = `Not signed, since that would rewrite merges or commits of others: ${formatPathList(names)}.`
    return pushStep('info', message, 'creating-worktree')
  }
  const count = `${rewritten.length} commit${rewritten.length === 1 ? '' : 's'}`
  pushStep('info', `Signing ${count}...`, 'creating-worktree')
  try {
    const options = [...readingOptions, ...committingOptions, ...shellScriptArgs('sign', script)]
    const args = [...options, safeGitRefSegment(taskId ?? ''), base, head.id]
    const signed = outputLines((await gitAt(worktree, args, stoppable())).stdout)
    await backUpHead(worktree, taskId)
    // The new commit has the same files as the old one, so updating the ref is enough. The worktree needs no checkout.
    await gitAt(worktree, ['update-ref', '-m', 'commit (amend): Sign', 'HEAD', signed.at(-1)!, head.id])
  } catch (error) {
    if (isAbortError(error)) throw error
    // Continue with the unsigned commits. The Git host decides whether to accept them.
    const reason = failureText(error, 'Git failed.')
    pushStep('info', `The commits could not be signed: ${reason}`, 'creating-worktree')
  }
}

function parseCommit(text: string) {
  const [, id = ''] = /^commit (\w+)/.exec(text) ?? []
  const [, subject = ''] = /^ {4}(.*)/m.exec(text) ?? []
  return {
    id,
    name: `${id.slice(0, 7)} ${subject}`,
    parents: Array.from(text.matchAll(/^parent (\w+)/gm), ([, parent]) => parent!),
    isSigned: /^gpgsig/m.test(text),
  }
}

/** Shell script that creates signed copies of the commits after `$2` up to `$3`, and prints their IDs, oldest first. It
 * records them as commits of the task `$1`. */
const script = `parent=$2
  for id in $(git rev-list --reverse "$2..$3"); do
    export GIT_AUTHOR_NAME="$(git log -1 --format=%an $id)"
    export GIT_AUTHOR_EMAIL="$(git log -1 --format=%ae $id)"
    export GIT_AUTHOR_DATE="$(git log -1 --date=raw --format=@%ad $id)"
    parent=$(git log -1 --format=format:%B $id | git commit-tree -S -p $parent "$id^{tree}") || return
    echo "made $parent" >> "${commitsFile}"
    echo $parent
  done`
