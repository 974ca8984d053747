import { formatPathList } from './text.ts'

/** What Git has said of a failure. Git tells the reason somewhere between its progress, its advice and the command that
 * it was, so whoever has to know or to show it asks here. */
export interface GitFailure {
  kind: GitFailureKind
  /** The reason, for where one line has to do. */
  sentence: string
  /** All that was said, without the command and the progress that stand before it and the advice that always follows. */
  details: string
  /** The file that is locked, or the files that are in the way. */
  files: string[]
}

type GitFailureKind =
  /** There is no repository at that place, or no such place. */
  | 'no-repository'
  /** Git looks into no repository that belongs to somebody else. */
  | 'foreign-owner'
  | 'locked'
  /** Somebody else has moved a ref, here or on a remote, between the look at it and its change. */
  | 'overtaken'
  /** A remote does not take what is pushed. */
  | 'refused'
  /** Files with changes stand where Git would write others. */
  | 'in-the-way'
  | 'other'

interface Reading {
  kind: GitFailureKind
  sign: RegExp
  /** Takes what the sign has found; nothing where Git's own sentence does. */
  say?: (...found: string[]) => string
  files?: (...found: string[]) => string[]
}

const readings: Reading[] = [
  {
    kind: 'foreign-owner',
    sign: /(?:dubious ownership in repository at |unsafe repository \()'(.+?)'[\s\S]*?(git config .*safe\.directory .*)/,
    say: (path, command) => `${path} belongs to another user. To use it all the same, run \`${command}\`.`,
  },
  {
    kind: 'no-repository',
    sign: /not a git repository|invalid gitfile format|cannot change to '.*': (No such|Not a )|must be run in a work tree/,
  },
  {
    kind: 'overtaken',
    sign: /cannot lock ref '.+': (?:is at \S+ but expected|reference already exists)|incorrect old value provided| ! \[rejected\] .*\((?:fetch first|non-fast-forward|stale info|remote ref updated since checkout)\)/,
    say: () => 'Somebody else has changed the branch meanwhile. Try again.',
  },
  {
    kind: 'locked',
    sign: /Unable to create '(.+\.lock)': File exists|could not lock config file (.+): File exists/,
    say: (lock, settings) => `Another Git command is at work: ${lock || `${settings}.lock`} exists.`,
    files: (lock, settings) => [lock || `${settings}.lock`],
  },
  {
    kind: 'in-the-way',
    sign: /files would be (?:overwritten|removed) by [\w -]+:\n((?:\t.*\n?)+)/,
    say: (list = '') => `Commit or reset your changes first: ${formatPathList(listed(list))}`,
    files: (list = '') => listed(list),
  },
  {
    kind: 'in-the-way',
    sign: /You have unstaged changes|Your index contains uncommitted changes/,
    say: () => 'Commit or reset your changes first.',
  },
  {
    kind: 'refused',
    sign: /(?:^remote: (?:error: |fatal: )?(.*\S) *\n[\s\S]*)? ! \[remote rejected\] .*\((.+)\)/m,
    say: (reason, short = '') => `The remote has refused the push: ${reason || short}`,
  },
]

const listed = (list: string) => list.split('\n').flatMap((line) => line.trim() || [])

const progressLine =
  /^(remote: )?((Enumerating|Counting|Compressing|Receiving|Resolving|Writing|Unpacking|Updating|Filtering) \w+:.*\d|Total \d|Delta compression|Preparing worktree |Rebasing \(|(From|To) \S+$)/

/** They follow the reason, whatever it is. */
const empty =
  /^(fatal: Could not read from remote repository\.|Please make sure you have the correct access rights|and the repository exists\.|error: failed to push some refs to .*|hint: .*|Aborting)$/

/** Reads a failure's message, or any other, which is its own reason. */
export function readGitFailure(message: string): GitFailure {
  const output = message.replace(/^git .*? failed with code [\w-]+: /s, '')
  const said = output.split(/[\r\n]+/).filter((line) => line.trim() && !progressLine.test(line.trim()))
  const telling = said.filter((line) => !empty.test(line.trim()))
  const lines = telling.length > 0 ? telling : said
  const details = lines.join('\n') || message
  for (const { kind, sign, say, files } of readings) {
    const found = sign.exec(details)?.slice(1)
    if (found)
      return {
        kind,
        sentence: say?.(...found) ?? firstReason(lines),
        details,
        files: files?.(...found) ?? [],
      }
  }
  return { kind: 'other', sentence: firstReason(lines) || details, details, files: [] }
}

/** A program that Git has started, as `ssh` or a hook, says it without a mark and at its end. */
function firstReason(lines: string[]): string {
  const marked = lines.find((line) => /^(fatal|error): /i.test(line))
  return (marked ?? lines.at(-1) ?? '').replace(/^(fatal|error): /i, '').trim()
}
