import { run } from '../process.ts'
import { shellQuoteForRemoteCommand } from '../shell-quote.ts'

/** How many seconds a remote may keep silent; how long it takes to answer in full does not matter. A busy HTTP server
 * sends five bytes every five seconds, which curl mostly rounds down to nothing: a minute cut healthy fetches off. */
export const idleTimeoutSeconds = { http: 300, ssh: 120 }

/** The last five fetch what a partial clone lacks. */
const remoteCommands =
  'clone fetch ls-remote push submodule merge rebase reset worktree checkout-index'.split(' ')

/** What stands before the command that talks to a remote: the place whose settings hold for it. Nothing for all other
 * commands. An argument that only looks like one costs a short question. */
export function argsBeforeRemoteCommand(args: string[]): string[] | undefined {
  const at = args.findIndex((word) => remoteCommands.includes(word))
  return at < 0 ? undefined : args.slice(0, at)
}

/** Also those for one server: Git ranks its variables above all settings. */
const ownHttpLimits = '^http[.](.+[.])?lowspeed'

/** They stand behind the user's own options: `ssh` takes the first of each kind. */
const sshLimits = () =>
  `-oConnectTimeout=${idleTimeoutSeconds.ssh} -oServerAliveInterval=${Math.ceil(idleTimeoutSeconds.ssh / 4)} -oServerAliveCountMax=4`

/** With or without its folder: on Windows many have chosen the system's own. */
const openSsh = /^(?:(["'])(?:.*[\\/])?ssh(?:\.exe)?\1|(?:\S*[\\/])?ssh(?:\.exe)?)(?=\s|$)/i

/** Changes the environment of a Git command on this machine so that it gives up on a silent remote. */
export async function applyIdleTimeouts(
  globalArgs: string[],
  cwd: string,
  env: NodeJS.ProcessEnv,
): Promise<void> {
  const question = ['config', '--null', '--get-regexp', `${ownHttpLimits}|^core[.]sshcommand$`]
  // Git fails when there is none.
  const told = await run('git', [...globalArgs, ...question], { cwd, env }).catch(() => undefined)
  const settings = (told?.stdout ?? '').split('\0').filter(Boolean)
  const ownLimits = settings.some((setting) => setting.startsWith('http.'))
  const chosen = settings.findLast((setting) => setting.startsWith('core.'))
  const ownCommand = env.GIT_SSH_COMMAND || chosen?.slice(chosen.indexOf('\n') + 1)
  const ssh = ownCommand || (env.GIT_SSH ? shellQuoteForRemoteCommand(env.GIT_SSH) : 'ssh')
  // Only there it has a console, which nobody sees, and waits for an answer for ever. A dialog can be answered.
  const asking = process.platform === 'win32' && !env.SSH_ASKPASS ? ' -oBatchMode=yes' : ''
  // Other programs know other options.
  if (openSsh.test(ssh)) env.GIT_SSH_COMMAND = `${ssh} ${sshLimits()}${asking}`
  if (ownLimits) return
  env.GIT_HTTP_LOW_SPEED_LIMIT ??= '1'
  env.GIT_HTTP_LOW_SPEED_TIME ??= `${idleTimeoutSeconds.http}`
}

/** The same for a Git command on an SSH host, in one connection. */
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
