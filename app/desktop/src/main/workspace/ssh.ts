import { checkedSshTarget } from '@quillmere/domain/workspace-location'
import type { RemoteSshTest } from '@quillmere/domain/workspace-records'
import { workspaceExecutorProcessEnv } from './child-env.ts'
import { CommandError, type CommandOutput, commandFailure, run } from './process.ts'

const sshBatchArgs = ['-o', 'BatchMode=yes', '-o', 'NumberOfPasswordPrompts=0']
/** Where the user's settings share one connection, the first command would carry it: it could not end before all
 * others, and would take them along when it is stopped. With this a process of its own carries it. */
const sshArgs = [...sshBatchArgs, '-o', 'ControlPersist=60']
/** Without these a connection whose other end has vanished stays open for hours. */
const sshAliveArgs = ['-o', 'ServerAliveInterval=15', '-o', 'ServerAliveCountMax=4']

/** How many seconds a host may take from the connection to the login shell. Ends also what the above cannot see: a host
 * that never introduces itself, and one whose home folders are away. */
export const hostSilence = { seconds: 120 }

/** `ssh` ends with this code when it failed itself; every other code is the remote command's. */
const SSH_FAILED = 255

/** Whether a remote command never got to answer. Then nothing is known about what it asked for. */
export const isUnreachable = (error: unknown): boolean =>
  error instanceof CommandError && error.code === SSH_FAILED

export interface SshOptions {
  timeoutMs?: number
  signal?: AbortSignal
  onProgress?: (line: string) => void
}

export function shellQuoteForRemoteCommand(argument: string): string {
  // Shells leave it out, and so make another path of the one that was checked.
  if (argument.includes('\0')) throw new Error('Remote commands cannot hold a NUL character.')
  return `'${argument.replaceAll("'", `'\\''`)}'`
}

/** Login files may print text of their own; what counts begins after this line. */
const outputMarker = '__QUILLMERE_OUTPUT_START__'

const afterMarker = (output: string) => {
  const start = output.indexOf(`${outputMarker}\n`)
  return start < 0 ? output : output.slice(start + outputMarker.length + 1)
}

const hostSilent = () =>
  new CommandError('', SSH_FAILED, {
    stdout: '',
    stderr: 'The SSH host does not answer. Check the network and the VPN, then try again.',
  })

/** Runs a shell script on the host; it stops at its first failing command. */
export async function runSshScript(
  target: string,
  script: string,
  scriptArgs: readonly string[],
  options: SshOptions & { keepInputOpen?: boolean } = {},
): Promise<CommandOutput> {
  const args = [...sshArgs, ...sshAliveArgs, '--', checkedSshTarget(target), 'sh -s']
  // Not in the command: the login shell there may know other quotes, and its length is limited.
  const setArgs = ['set --', ...scriptArgs.map(shellQuoteForRemoteCommand)].join(' ')
  const env = await workspaceExecutorProcessEnv()
  try {
    const input = `printf '%s\\n' ${outputMarker}\nset -e\n${setArgs}\n${script}\n`
    const firstOutput = { withinMs: hostSilence.seconds * 1000, failure: hostSilent() }
    const { stdout, stderr } = await run('ssh', args, { ...options, env, input, firstOutput })
    return { stdout: afterMarker(stdout), stderr }
  } catch (error) {
    if (!(error instanceof CommandError)) throw error
    const { code, stdout, stderr } = error
    throw commandFailure('ssh', args, code, { stdout: afterMarker(stdout), stderr })
  }
}

const enterFolder = 'if [ "$1" = --cwd ]; then CDPATH= cd -- "$2"; shift 2; else shift; fi'

// Bash gives everything behind `exec` to the command as its input, so it has to be the last line.
const execScript = `export LANGUAGE=en
${enterFolder}
exec "$@"`

const commandArgs = (cwd: string | undefined, command: string, args: readonly string[]) => [
  ...(cwd ? ['--cwd', cwd] : ['--']),
  command,
  ...args,
]

export const runSshCommand = (
  target: string,
  cwd: string | undefined,
  command: string,
  args: readonly string[],
  options?: SshOptions,
): Promise<CommandOutput> => runSshScript(target, execScript, commandArgs(cwd, command, args), options)

// In braces the shell reads all of it before the watcher takes over the input.
const attachedScript = (feed: string, source: string) => `${enterFolder}
{
exec 3<&0
(trap '' TERM; read -r _ || { kill -s TERM 0; sleep 3; kill -s KILL 0; }) <&3 3<&- >/dev/null 2>&1 &
code=0
${feed}"$@" ${source}3<&- || code=$?
exec 2>/dev/null
kill -s KILL $!
exit "$code"
}`

/** Prints bytes of any kind in any shell. */
function printScript(bytes: Buffer): string {
  const text = bytes
    .toString('latin1')
    .replace(/[^\n -&(-[\]-~]/g, (byte) => `\\0${byte.charCodeAt(0).toString(8).padStart(3, '0')}`)
  return `printf %b '${text}' 2>/dev/null`
}

/** As `runSshCommand`, for a command that must not outlive its connection: hosts let it run on when that ends. */
export function runAttachedSshCommand(
  target: string,
  cwd: string | undefined,
  command: string,
  args: readonly string[],
  { input, ...options }: SshOptions & { input?: Buffer },
): Promise<CommandOutput> {
  const script = input?.length
    ? attachedScript(`${printScript(input)} | `, '')
    : attachedScript('', '</dev/null ')
  return runSshScript(target, script, commandArgs(cwd, command, args), { ...options, keepInputOpen: true })
}

/** Tells the user what to do about a failed connection, or what the remote command said. */
export function formatSshError(error: unknown): string {
  if ((error as NodeJS.ErrnoException | undefined)?.code === 'ENOENT')
    return 'SSH client was not found on this computer. Install OpenSSH or use the Quillmere Windows package that includes Git for Windows.'
  const printed = error instanceof CommandError ? (error.stderr || error.stdout).trim() : ''
  if (isUnreachable(error)) {
    if (/HOST IDENTIFICATION HAS CHANGED/.test(printed))
      return 'The key of this SSH host has changed: it may be another machine. Ask its administrator, or run `ssh <target>` in a terminal to see how to remove the old key, then retry.'
    if (/Host key verification failed/i.test(printed))
      return 'SSH host key is not trusted yet. Run `ssh <target>` once in a terminal, accept the host key, then retry.'
    if (/Permission denied|publickey/i.test(printed))
      return 'Passwordless SSH is not available for this target. Configure key-based SSH access, then retry.'
  }
  return printed || (error instanceof Error ? error.message : String(error ?? '')) || 'SSH request failed.'
}

export async function testRemoteSsh({ target }: { target: string }): Promise<RemoteSshTest> {
  try {
    const args = [...sshArgs, '-o', 'ConnectTimeout=5', '--', checkedSshTarget(target), 'true']
    await run('ssh', args, { env: await workspaceExecutorProcessEnv(), timeoutMs: 8000 })
    return { ok: true }
  } catch (error) {
    return { ok: false, error: formatSshError(error) }
  }
}
