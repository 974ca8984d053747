import { constants } from 'node:fs'
import { access, readFile } from 'node:fs/promises'
import { delimiter, join } from 'node:path'
import { quillmereRuntimePath } from '../../shell/home.ts'
import { writeFileSafely } from '../../shell/write-file.ts'
import { changeSearchPath, prependPath } from '../child-env.ts'
import { findProgram, run } from '../process.ts'
import { shellQuoteForRemoteCommand } from '../ssh.ts'

/** How many seconds a remote may keep silent; how long it takes to answer in full does not matter. A busy HTTP server
 * sends five bytes every five seconds, which curl mostly rounds down to nothing: a minute cut healthy fetches off. */
export const silenceLimits = { http: 300, ssh: 120 }

/** The last four fetch what a partial clone lacks. */
const remoteCommands = 'clone fetch ls-remote push submodule merge rebase reset worktree'.split(' ')

/** Whether a Git command, which may begin with the place that it works on, talks to a remote. */
export const talksToRemote = ([first = '', , third = '']: string[]): boolean =>
  remoteCommands.includes(first.startsWith('-') ? third : first)

const ownHttpLimits = '^http[.]lowspeed'

/** Git ranks these above the user's settings for all servers, and below those for one server. */
const httpLimits = () => ['-c', 'http.lowSpeedLimit=1', '-c', `http.lowSpeedTime=${silenceLimits.http}`]

/** Runs the `ssh` that its first line names. Standing before that one on the search path it is what Git starts, also by
 * a command of the user's own, and adds only the limits that neither that command nor a settings file has. */
const sshScript = () => `
limits=$("$ssh" -G "$@" 2>/dev/null </dev/null | sed -n '
s/^connecttimeout none$/-oConnectTimeout=${silenceLimits.ssh}/p
s/^serveraliveinterval 0$/-oServerAliveInterval=${Math.ceil(silenceLimits.ssh / 4)} -oServerAliveCountMax=4/p')
exec "$ssh" $limits "$@"
`

/** Makes a Git command on this machine give up on a silent remote: answers its arguments and changes its environment. */
export async function limitSilence(args: string[], cwd: string, env: NodeJS.ProcessEnv): Promise<string[]> {
  const place = args[0]?.startsWith('-') ? args.slice(0, 2) : []
  const [hasOwn, folder] = await Promise.all([
    run('git', [...place, 'config', '--get-regexp', ownHttpLimits], { cwd, env }).then(
      () => true,
      () => false,
    ),
    folderOfSsh(env).catch(() => undefined),
  ])
  if (folder) changeSearchPath(env, (value) => prependPath(value, folder))
  return hasOwn ? args : [...httpLimits(), ...args]
}

async function folderOfSsh(env: NodeJS.ProcessEnv): Promise<string | undefined> {
  if (process.platform === 'win32') return undefined
  const folder = join(quillmereRuntimePath(), 'ssh')
  const others = (env.PATH ?? '').split(delimiter).filter((other) => other !== folder)
  const ssh = findProgram('ssh', others, [''])
  if (!ssh) return undefined
  const file = join(folder, 'ssh')
  const script = `#!/bin/sh\nssh=${shellQuoteForRemoteCommand(ssh)}${sshScript()}`
  if ((await readFile(file, 'utf8').catch(() => '')) !== script)
    await writeFileSafely(file, script, { mode: 0o700 })
  // Some systems run no programs from the home folder.
  await access(file, constants.X_OK)
  return folder
}

const hostScript = `place=$1 script=$2 limits=$3; shift 3
git -C "$place" config --get-regexp '${ownHttpLimits}' >/dev/null || set -- $limits "$@"
if ssh=$(command -v ssh) && folder=$(mktemp -d); then
  trap 'rm -rf "$folder"' EXIT
  trap 'exit 1' HUP INT TERM
  printf "#!/bin/sh\\nssh='%s'%s" "$ssh" "$script" >"$folder/ssh" && chmod 700 "$folder/ssh"
  if [ -x "$folder/ssh" ]; then PATH=$folder:$PATH; fi
fi
git "$@"`

/** The same for a Git command on an SSH host, in one connection. */
export const limitSilenceOnHost = (args: string[]) => ({
  command: 'sh',
  args: [
    '-c',
    hostScript,
    'git',
    args[0] === '-C' ? args[1]! : '.',
    sshScript(),
    httpLimits().join(' '),
    ...args,
  ],
})
