import { run } from '../process.ts'

/** How many seconds a remote may keep silent; how long it takes to answer in full does not matter. A busy HTTP server
 * sends five bytes every five seconds, which curl mostly rounds down to nothing: a minute cut healthy fetches off. */
export const silenceLimits = { http: 300, ssh: 120 }

/** The last four fetch what a partial clone lacks. */
const remoteCommands = 'clone fetch ls-remote push submodule merge rebase reset worktree'.split(' ')

/** Whether a Git command, which may begin with options of one value each, talks to a remote. */
export const talksToRemote = (args: string[]): boolean =>
  remoteCommands.includes(args.find((arg, index) => index % 2 === 0 && !arg.startsWith('-')) ?? '')

/** Also those for one server: Git ranks its variables above all settings. */
const ownHttpLimits = '^http[.](.+[.])?lowspeed'

/** They stand behind the user's own options: `ssh` takes the first of each kind. */
const sshLimits = () =>
  `-oConnectTimeout=${silenceLimits.ssh} -oServerAliveInterval=${Math.ceil(silenceLimits.ssh / 4)} -oServerAliveCountMax=4`

/** Changes the environment of a Git command on this machine so that it gives up on a silent remote. */
export async function limitSilence(args: string[], cwd: string, env: NodeJS.ProcessEnv): Promise<void> {
  const place = args[0]?.startsWith('-') ? args.slice(0, 2) : []
  const setting = (...question: string[]) =>
    run('git', [...place, 'config', ...question], { cwd, env }).then(
      ({ stdout }) => stdout.trim(),
      () => '',
    )
  const [ownLimits, ownCommand] = await Promise.all([
    setting('--get-regexp', ownHttpLimits),
    env.GIT_SSH_COMMAND || setting('core.sshCommand'),
  ])
  const ssh = ownCommand || env.GIT_SSH || 'ssh'
  // Other programs know other options.
  if (/^ssh(\s|$)/.test(ssh)) env.GIT_SSH_COMMAND = `${ssh} ${sshLimits()}`
  if (ownLimits) return
  env.GIT_HTTP_LOW_SPEED_LIMIT ??= '1'
  env.GIT_HTTP_LOW_SPEED_TIME ??= `${silenceLimits.http}`
}

const hostScript = `place=$1 seconds=$2 limits=$3; shift 3
git -C "$place" config --get-regexp '${ownHttpLimits}' >/dev/null ||
export GIT_HTTP_LOW_SPEED_LIMIT=1 GIT_HTTP_LOW_SPEED_TIME=$seconds
ssh=\${GIT_SSH_COMMAND:-$(git -C "$place" config core.sshCommand)}
ssh=\${ssh:-\${GIT_SSH:-ssh}}
case $ssh in ssh | ssh\\ *) export GIT_SSH_COMMAND="$ssh $limits" ;; esac
exec git "$@"`

/** The same for a Git command on an SSH host, in one connection. */
export const limitSilenceOnHost = (args: string[]) => ({
  command: 'sh',
  args: [
    '-c',
    hostScript,
    'git',
    args[0] === '-C' ? args[1]! : '.',
    `${silenceLimits.http}`,
    sshLimits(),
    ...args,
  ],
})
