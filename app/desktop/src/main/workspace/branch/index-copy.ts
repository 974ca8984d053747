import { shellScriptArgs } from '../git/run.ts'

/** A Git command that runs a shell script on a copy of the worktree's index, and leaves the real one with its conflicts
 * and marks alone. A copy that was left by a killed command is never used again. It keeps the index's time, by which Git
 * finds files that changed right after they were staged. */
export const onIndexCopy = (script: string, ...args: string[]): string[] => [
  ...shellScriptArgs(
    'index-copy',
    `index=$(git rev-parse --git-path "quillmere-index-$$") &&
  cp -p "$(git rev-parse --git-path index)" "$index" &&
  export GIT_INDEX_FILE="$index" || return
  ${script}
  code=$?
  rm -f "$index"
  return $code`,
  ),
  ...args,
]
