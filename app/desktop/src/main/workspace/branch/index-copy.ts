import { shellScriptArgs } from '../git/run.ts'

/** Returns Git arguments that run a shell script on a copy of the worktree's index, so that the real index keeps its
 * conflicts and flags. Each run makes its own copy, because a killed command may leave an outdated one behind. `cp -p`
 * keeps the modification time, by which Git detects files that changed right after they were staged. */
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
