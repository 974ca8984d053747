import { posix } from 'node:path'
import { normalizeWorkspaceLocation } from '@quillmere/domain/workspace-location'
import type { SshLocation } from '@quillmere/domain/workspace-records'
import { sortedDirectories, type WorkspaceExecutor } from './executor-interface.ts'
import { CommandError } from './process.ts'
import { runSshCommand, runSshScript } from './ssh.ts'

const readFileScript = `if [ -e "$1" ] && { [ -h "$1" ] || [ ! -f "$1" ]; }; then
  echo "$1 is no plain file." >&2; exit 1
fi
cat -- "$1"`

const writeFileScript = `mkdir -p -- "$(dirname -- "$1")"
printf '%s' "$2" > "$1"`

// Shell script that creates missing folders and files on an SSH host. Its arguments are the root folder, then `folder
// PATH` or `file PATH CONTENTS UNLESS… end` for each of them.
const createMissingScript = `root=$1; shift
is_there() { [ -e "$root/$1" ] || [ -h "$root/$1" ]; }
made() { printf '%s\\000' "$1"; }
make_folders() {
  way= rest=$1/ blocked=
  while [ -n "$rest" ]; do
    part=\${rest%%/*} rest=\${rest#*/}
    case $part in ''|.) continue ;; esac
    way=\${way:+$way/}$part
    if [ -h "$root/$way" ]; then blocked=yes; return 0; fi
    if [ ! -d "$root/$way" ]; then mkdir -p -- "$root/$way"; made "$way"; fi
  done
}
while [ $# -gt 0 ]; do
  kind=$1 path=$2; shift 2
  if [ "$kind" = folder ]; then make_folders "$path"; continue; fi
  contents=$1 skip=; shift
  if is_there "$path"; then skip=yes; fi
  while [ "$1" != end ]; do if is_there "$1"; then skip=yes; fi; shift; done
  shift
  if [ -n "$skip" ]; then continue; fi
  make_folders "$(dirname -- "$path")"
  if [ -n "$blocked" ]; then continue; fi
  (set -C; printf '%s' "$contents" > "$root/$path")
  made "$path"
done`

const addLineScript = `mkdir -p -- "$(dirname -- "$1")"
if [ -e "$1" ]; then
  if sed 's/^[[:space:]]*//; s/[[:space:]]*$//' "$1" | grep -qxF -e "$2"; then exit 0; fi
  if [ -n "$(tail -c 1 "$1")" ]; then printf '\\n%s\\n' "$2" >> "$1"; exit 0; fi
fi
printf '%s\\n' "$2" >> "$1"`

const remoteDirectoryListStartMarker = '__QUILLMERE_REMOTE_DIRECTORY_LIST_START__'
const remoteDirectoryListEndMarker = '__QUILLMERE_REMOTE_DIRECTORY_LIST_END__'
const listDirectoriesScript = `printf '%s\\000' ${remoteDirectoryListStartMarker}
find "$1" -mindepth 1 -maxdepth 1 -type d -print0
printf '%s\\000' ${remoteDirectoryListEndMarker}`

export function createSshExecutor(location: SshLocation): WorkspaceExecutor {
  const { target } = location
  const command = (command: string, args: string[], timeoutMs: number) =>
    runSshCommand(target, undefined, command, args, { timeoutMs })
  const script = (text: string, args: string[]) => runSshScript(target, text, args, { timeoutMs: 30_000 })
  const isThere = async (path: string) => {
    try {
      await command('test', ['-e', path], 15_000)
      return true
    } catch (error) {
      if (error instanceof CommandError && error.code === 1) return false
      throw error
    }
  }
  return {
    location: normalizeWorkspaceLocation(location),
    exec: ({ cwd, command, args = [], ...options }) => runSshCommand(target, cwd, command, args, options),
    isThere,
    mkdir: async (path) => {
      await command('mkdir', ['-p', '--', path], 30_000)
    },
    readTextFile: async (path) => (await script(readFileScript, [path])).stdout,
    writeTextFile: async (path, contents) => {
      await script(writeFileScript, [path, contents])
    },
    async createMissing(root, { folders = [], files }) {
      const { stdout } = await script(createMissingScript, [
        root,
        ...folders.flatMap((folder) => ['folder', folder]),
        ...files.flatMap(({ path, contents, unless = [] }) => ['file', path, contents, ...unless, 'end']),
      ])
      return stdout.split('\0').filter(Boolean)
    },
    addLine: async (path, line) => {
      await script(addLineScript, [path, line])
    },
    move: async (from, to) => {
      await script('[ ! -e "$2" ] || { echo "$2 exists already." >&2; exit 1; }\nmv -- "$1" "$2"', [from, to])
    },
    moveOverEmpty: async (from, to) => {
      await script('if [ -e "$2" ]; then rmdir -- "$2" || exit; fi\nmv -- "$1" "$2"', [from, to])
    },
    remove: async (path) => {
      await runSshCommand(target, undefined, 'rm', ['-rf', '--', path])
    },
    async listDirectories(path) {
      const { stdout } = await script(listDirectoriesScript, [path])
      const paths = parseRemoteDirectoryListing(path, stdout)
      return sortedDirectories(paths.map((path) => ({ name: posix.basename(path), path })))
    },
  }
}

function parseRemoteDirectoryListing(parentPath: string, stdout: string): string[] {
  const fields = stdout.split('\0')
  const start = fields.indexOf(remoteDirectoryListStartMarker)
  const end = fields.indexOf(remoteDirectoryListEndMarker, start + 1)
  const between = start >= 0 && end >= 0 ? fields.slice(start + 1, end) : fields
  const parent = posix.resolve('/', parentPath)
  return between.filter((path) => {
    const entry = posix.normalize(path)
    return path.startsWith('/') && entry !== '/' && posix.dirname(entry) === parent
  })
}
