import { run } from '../process.ts'
import { shellQuoteForRemoteCommand } from '../shell-quote.ts'

/** Seconds without data after which Git gives up on a remote. The total duration does not matter. A busy HTTP server
 * sends five bytes every five seconds, which curl mostly rounds down to nothing: a limit of one minute aborted healthy
 * fetches. */
export const idleTimeoutSeconds = { http: 300, ssh: 120 }

/** Git commands that may contact a remote. The last five fetch what a partial clone lacks. */
const remoteCommands =
  'clone fetch ls-remote push submodule merge rebase reset worktree checkout-index'.split(' ')

/** Returns the arguments before a command that contacts a remote, such as `-C` and a folder, which decide what settings
 * apply. Returns undefined for other commands. An argument that is mistaken for such a command costs only a short `git
 * config`. */
export function argsBeforeRemoteCommand(args: string[]): string[] | undefined {
  const at = args.findIndex((word) => remoteCommands.includes(word))
  return at < 0 ? undefined : args.slice(0, at)
}

/** Pattern of the user's own speed limits, including those for a single server. If there are any, the environment
 * variables must not be set: Git prefers them to all settings. */
const ownHttpLimits = '^http[.](.+[.])?lowspeed'

/** SSH options that are appended to the user's own. `ssh` uses the first value of each option. */
const sshLimits = () =>
  `-oConnectTimeout=${idleTimeoutSeconds.ssh} -oServerAliveInterval=${Math.ceil(idleTimeoutSeconds.ssh / 4)} -oServerAliveCountMax=4`

/** Matches an OpenSSH command, with or without its folder: on Windows many users have chosen the system's own. */
const openSsh = /^(?:(["'])(?:.*[\\/])?ssh(?:\.exe)?\1|(?:\S*[\\/])?ssh(?:\.exe)?)(?=\s|$)/i

/** Changes the environment of a Git command on this machine so that it gives up on a silent remote. */
export async function applyIdleTimeouts(
  globalArgs: string[],
  cwd: string,
  env: NodeJS.ProcessEnv,
): Promise<void> {
  const question = ['config', '--null', '--get-regexp', `${ownHttpLimits}|^core[.]sshcommand$`]
  // Git fails if there is no such setting.
  const told = await run('git', [...globalArgs, ...question], { cwd, env }).catch(() => undefined)
  const settings = (told?.stdout ?? '').split('\0').filter(Boolean)
  const ownLimits = settings.some((setting) => setting.startsWith('http.'))
  const chosen = settings.findLast((setting) => setting.startsWith('core.'))
  const ownCommand = env.GIT_SSH_COMMAND || chosen?.slice(chosen.indexOf('\n') + 1)
  const ssh = ownCommand || (env.GIT_SSH ? shellQuoteForRemoteCommand(env.GIT_SSH) : 'ssh')
  // On Windows, `ssh` has a hidden console, where it would wait for an answer for ever. A dialog can be answered.
  const asking = process.platform === 'win32' && !env.SSH_ASKPASS ? ' -oBatchMode=yes' : ''
  // Other SSH programs have other options.
  if (openSsh.test(ssh)) env.GIT_SSH_COMMAND = `${ssh} ${sshLimits()}${asking}`
  if (ownLimits) return
  env.GIT_HTTP_LOW_SPEED_LIMIT ??= '1'
  env.GIT_HTTP_LOW_SPEED_TIME ??= `${idleTimeoutSeconds.http}`
}

/** Like `applyIdleTimeouts`, for a Git command on an SSH host. Needs only one connection. */
export function withIdleTimeouts(globalArgs: string[], args: string[]) {
  const config = ['git', ...globalArgs, 'config'].map(shellQuoteForRemoteCommand).join(' ')
  const script = `${config} --get-regexp '${ownHttpLimits}' >/dev/null ||
export GIT_HTTP_LOW_SPEED_LIMIT=1 GIT_HTTP_LOW_SPEED_TIME=${idleTimeoutSeconds.http}
ssh=\${GIT_SSH_COMMAND:-$(${config} core.sshCommand)}
ssh=\${ssh:-\${GIT_SSH:-ssh}}
case $ssh in ssh | ssh\\ *) export GIT_SSH_COMMAND="$ssh ${sshLimits()}" ;; esac
exec git "$@"`
  return { command: 'sh', args: ['-c', script, 'git', ...args] }
}
