import type { GitCommitSummary } from '@quillmere/domain/workspace-records'
import { gitQueryAll } from '../git/query.ts'
import { outputLines } from '../git/refs.ts'
import { shellScriptArgs } from '../git/run.ts'
import type { LocatedPath } from '../location.ts'
import { safeGitRefSegment } from './plans.ts'

/** What is known of a task's commits. Git's own logs say it too, but forget it after some weeks. */
export interface KnownCommits {
  /** Those that were made in its worktree, by whoever worked there. */
  made: ReadonlySet<string>
  /** Those of one branch of origin on which the task has stood. */
  taken: string[]
  /** The branches of origin on which the task has stood. */
  syncedBranches: string[]
  /** Those at which a branch here has stood, while the worktree was on it. */
  heldBy: (branch: string) => string[]
}

/** Where a shell script keeps them, with the task as its first argument. */
export const commitsFile = '$(git rev-parse --git-common-dir)/quillmere/commits/$1'

/** Says one line for each, and keeps them in a file beside the refs of the repository, where that can be written. A
 * fast-forward makes no commit. Where Git keeps no logs, nobody can tell whose a commit of origin is. Git for Windows
 * hands scripts with backslashes on in ways of its own, so there are none. */
const script = `export LC_ALL=C
  file=${commitsFile}
  lines=$({
    cat "$file"
    git log -g --format='%H %gs' HEAD |
      sed -E -e '/^[0-9a-f]+ (cherry-pick: fast-forward$|rebase: checkout )/d' \
        -e '/^[0-9a-f]+ (commit|cherry-pick|revert|am|rebase:|(rebase|pull)[^:]*[(](pick|reword|edit|squash|fixup|merge|continue)[)]|(merge|pull)[^:]*: Merge made)/!d' \
        -e 's/ .*//' -e 's/^/made /'
    branch=$(git symbolic-ref -q HEAD) &&
      for id in $(git log -g --format=%H "$branch" --); do echo "$branch $id"; done
    git reflog exists HEAD &&
      for base in $(git merge-base "refs/remotes/origin/$2" HEAD); do echo "origin/$2 $base"; done
  } 2>/dev/null | sort -u)
  { mkdir -p "\${file%/*}" && echo "$lines" > "$file.$$" && mv "$file.$$" "$file"; } 2>/dev/null
  echo "$lines"`

/** Asks what is known, with what can be seen now. Ask before a fetch moves the branch of origin, and before a push. */
export async function knownCommits(
  worktree: LocatedPath,
  taskId: string | undefined,
  branch: string,
): Promise<KnownCommits> {
  const args = shellScriptArgs('known-commits', script)
  const [told = ''] = await gitQueryAll(worktree, [[...args, safeGitRefSegment(taskId ?? ''), branch]])
  const lines = told.split('\n').map((line) => line.split(' ') as [string, string])
  const of = (kind: string) => lines.filter(([name]) => name === kind).map(([, id]) => id)
  return {
    made: new Set(of('made')),
    taken: of(`origin/${branch}`),
    syncedBranches: lines.flatMap(([name]) => /^origin\/(.+)/.exec(name)?.[1] ?? []),
    heldBy: (name) => of(`refs/heads/${name}`),
  }
}

interface Commit extends GitCommitSummary {
  id: string
  parents: string[]
}

/** Lists all commits of a range, the newest first, for `ownCommits`. */
export const commitsArgs = (range: string) => ['log', '--format=%H%x09%P%x09%h%x09%s', range, '--']

/** Parts what a branch has beside its target into the task's own commits and those that have only come from the target,
 * which has let go of them since. */
export function ownCommits(output: string, known: KnownCommits, forkPoint: string) {
  const commits = output
    .split('\n')
    .filter(Boolean)
    .map((line): Commit => {
      const [id = '', parents = '', hash = '', ...subject] = line.split('\t')
      return { id, parents: outputLines(parents.replaceAll(' ', '\n')), hash, subject: subject.join('\t') }
    })
  const byId = new Map(commits.map((commit) => [commit.id, commit]))
  const wereThere = new Set<string>()
  // Without an answer all are taken for the task's own.
  const next = known.taken.length > 0 ? [forkPoint, ...known.taken] : []
  for (let id = next.pop(); id !== undefined; id = next.pop()) {
    if (!byId.has(id) || wereThere.has(id)) continue
    wereThere.add(id)
    next.push(...byId.get(id)!.parents)
  }
  const isOwn = ({ id }: Commit) => known.made.has(id) || !wereThere.has(id)
  const own = commits.filter(isOwn)
  return { own, leftOut: commits.filter((commit) => !isOwn(commit)), ownBase: baseOf(own, commits[0]) }
}

/** The commit on which a row of commits stands; nothing when others lie between them. */
function baseOf(row: Commit[], head: Commit | undefined): string | undefined {
  const [first] = row
  if (!first) return head?.id
  let base = head?.id
  for (const { id, parents } of row) {
    if (id !== base || parents.length !== 1) return undefined
    base = parents[0]
  }
  return base
}
