import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import type { Readable } from 'node:stream'
import { setTimeout as pause } from 'node:timers/promises'
import { checkedSshTarget } from '@quillmere/domain/workspace-location'
import { logMainEvent } from '../shell/log.ts'
import { privateTemporaryFolder } from '../shell/temporary-folder.ts'
import { workspaceExecutorProcessEnv } from './child-env.ts'
import { type HostShellEnvironment, hostShellEnvironment } from './host-shell-environment.ts'
import { CommandError, type LiveProcess, launch, type OutputListener, outputOf, run } from './process.ts'
import { shellEnvironmentReady } from './shell-environment.ts'

/** Exit code for a command whose result never arrived. No real command can exit with it. */
export const SSH_FAILED = -1

/** Maximum time to wait for a response from a host, in seconds. */
export const hostTimeouts = {
  /** For a new connection, until the login shell responds. Also covers what keep-alives cannot detect: a host that
   * never sends its SSH greeting, and one whose home folders are unavailable. */
  first: 120,
  /** For a connection that has worked before, in addition to the time that its login files take. After that the
   * connection counts as dead. */
  later: 10,
  /** Idle time after which a shell is checked before it gets a script. */
  unasked: 2,
  /** For the environment of the user's terminal on the host. After that, scripts start without it. The environment is
   * used whenever it arrives. */
  shellEnvironment: 10,
}

/** Shells to keep ready: callers run two or three requests at a time. */
const FREE_SHELLS = 2
/** Maximum number of connections that are opened at the same time. Hosts usually begin to refuse connections at ten. */
const MAX_OPENING = 8
const IDLE_MS = 60_000
/** Maximum retries of a refused connection while the host still responds over other connections. */
const MAX_REFUSED = 8
/** Time for a script to end. The host kills it after three seconds. */
const SCRIPT_END_MS = 5000
/** Maximum age of a connection. The credentials that the host got with the connection expire. */
const MAX_CONNECTION_AGE_MS = 30 * 60_000
/** A missing program in an agent's command causes a new connection only if the current one is older than this. */
const MIN_RENEWAL_MS = 3 * 60_000

const sshArgs = [
  ...['-o', 'BatchMode=yes', '-o', 'NumberOfPasswordPrompts=0'],
  // Detect a dead network after half a minute. A shorter interruption does not abort a clone.
  ...['-o', 'ServerAliveInterval=5', '-o', 'ServerAliveCountMax=6'],
  // Run a shared connection in a separate process, even if the user's settings share it. Otherwise the first command
  // could not exit before all others, and stopping it would end them.
  ...['-o', 'ControlPersist=60'],
  // Override what users set for their terminal. Each of these settings would close the channel for scripts and their
  // output, or print into it.
  ...['-o', 'RequestTTY=no', '-o', 'RemoteCommand=none', '-o', 'PermitLocalCommand=no'],
  // Forwarded ports may already be in use by the user's terminal.
  ...['-o', 'ExitOnForwardFailure=no'],
]

/** Returns the path of a new socket for sharing a connection. The system allows about 100 bytes, of which `ssh` needs
 * 17 for itself. */
function freshSocketPath(): string | undefined {
  const folder = privateTemporaryFolder('ssh', 60)
  return folder && join(folder, randomUUID().slice(0, 8))
}

/** Returns the user's SSH settings for a host. */
const settingsFor = (target: string, env: NodeJS.ProcessEnv): Promise<string> =>
  run('ssh', ['-G', '--', target], { env }).then(
    ({ stdout }) => stdout,
    () => '',
  )

/** Hosts whose connection stopped responding. Their next connection ignores the one that the user's settings share. */
const unresponsiveHosts = new Set<string>()

/** Returns the options for sharing a connection. The user's own settings take precedence. Windows cannot share
 * connections. */
function sharingArgs(target: string, settings: string): string[] {
  const wasUnresponsive = unresponsiveHosts.delete(target)
  if (process.platform === 'win32' || (/^controlpath /m.test(settings) && !wasUnresponsive)) return []
  const path = freshSocketPath()
  return path ? ['-o', 'ControlMaster=auto', '-o', `ControlPath=${path}`] : []
}

/** Splits a stream into parts, each of which ends with the mark, a number and a NUL character. The returned function
 * sends the next part to a listener and resolves to its number. */
function inParts(stream: Readable, mark: string) {
  let onData = (_: Buffer) => {}
  let end = (_: number) => {}
  let held = Buffer.alloc(0)
  stream.on('data', (chunk: Buffer) => {
    const data = Buffer.concat([held, chunk])
    const found = data.indexOf(mark)
    const start = found < 0 ? cutMark(data, mark) : found
    const stop = found < 0 ? -1 : data.indexOf(0, start + mark.length)
    onData(data.subarray(0, start))
    held = stop < 0 ? data.subarray(start) : Buffer.alloc(0)
    if (stop < 0) return
    onData = () => {}
    end(Number(data.subarray(start + mark.length, stop)))
  })
  return (listener: typeof onData) =>
    new Promise<number>((resolve) => {
      onData = listener
      end = resolve
    })
}

/** Returns the index at which an incomplete mark may begin, or the length of the data. */
function cutMark(data: Buffer, mark: string): number {
  const start = data.lastIndexOf(0)
  return start >= 0 && mark.startsWith(data.toString('latin1', start)) ? start : data.length
}

/** Prints the processes below the watcher's parent that have left its process group, as `timeout` does. Prints none if
 * that parent has exited, as after `kill 0`: the watcher is then a child of the first process, like everything else. */
export const listOtherGroups = `ps -A -o pid= -o ppid= -o pgid= | awk -v watcher="$watcher" '
{ parent[$1] = $2; group[$1] = $3 }
END {
  root = parent[watcher]
  if (root <= 1 || group[root] != group[watcher]) exit
  for (pid in parent) {
    for (at = pid; at > 1 && at != root;) at = parent[at]
    if (at == root && group[pid] != group[root]) printf "%s ", pid
  }
}'`

/** Prints those of `$others` that are older than three seconds. A younger process may have got the id of one that has
 * exited. */
const listRemaining = `ps -A -o pid= -o etime= | awk -v others=" $others" '
index(others, " " $1 " ") && $2 !~ /^0*:0[0-2]$/ { print $1 }'`

interface Ending {
  /** Also ends the script when the connection is lost. */
  isAttached?: boolean
  /** Also ends the process groups that the script has created. Those of a login file keep running. */
  withOtherGroups?: boolean
}

const watcher = ({ isAttached, withOtherGroups }: Ending) => `trap '' TERM
TMOUT=0 read -r _${isAttached ? '' : ' || exit'}
watcher=$(exec sh -c 'echo "$PPID"')
others=${withOtherGroups ? `$(${listOtherGroups})` : ''}
kill -s TERM $others 0
sleep 3
kill -s KILL $([ "$others" ] && ${listRemaining}) 0`

/** Wraps a script so that it can be ended, because hosts let a command continue when its connection closes. While the
 * script runs, a watcher reads the shell's input: the next line ends the script. The watcher must have exited before
 * the next script arrives, or it would read a part of that script. */
const endableScript = (script: string, ending: Ending) => `(
exec 3<&0 </dev/null
(${watcher(ending)}) <&3 3<&- >/dev/null 2>&1 &
exec 3<&-
(
${script}
)
code=$?
exec 2>/dev/null
kill -s KILL $!
wait $!
exit "$code"
)`

/** A shell on a host that runs one script after another. */
class Shell {
  lastOutputAt = 0
  isOpen = true
  readonly #ssh: LiveProcess
  readonly #stdout
  readonly #stderr
  /** Shell code that marks the end of a part in stdout and stderr. */
  readonly #endPart: string
  #asked = 0

  constructor(args: string[], env: NodeJS.ProcessEnv) {
    // End only this `ssh` process: the first one may have started a proxy for the connection that all shells share.
    this.#ssh = launch('ssh', args, { env, alone: true })
    const id = randomUUID()
    this.#stdout = inParts(this.#ssh.stdout, `\0${id} `)
    this.#stderr = inParts(this.#ssh.stderr, `\0${id} `)
    const mark = `printf '\\000${id} %s\\000'`
    this.#endPart = `${mark} "$?"; ${mark} 0 >&2`
    const close = () => {
      this.isOpen = false
    }
    this.#ssh.exited.then(close, close)
  }

  /** Resolves when the shell has responded, which shows that it reads its input. Login files that ask a question take
   * some lines as answers, so the request is repeated. The shell responds only once. */
  ask(output: OutputListener): Promise<number> {
    const number = ++this.#asked
    // A login file may have replaced `sh` with zsh.
    const asSh = '[ "$ZSH_VERSION" ] && emulate sh'
    const say = () =>
      this.#ssh.stdin.write(`\n${asSh}\n[ "$asked" = ${number} ] || { asked=${number}; ${this.#endPart}; }\n`)
    const again = setInterval(say, 1000)
    say()
    return this.#answer(output).finally(() => clearInterval(again))
  }

  /** Resolves to the script's exit code. */
  run(script: string, output: OutputListener, ending: Ending): Promise<number> {
    // The braces make the shell read the whole script first. Otherwise the script would get its own unread lines as
    // input.
    this.#ssh.stdin.write(`{\n${endableScript(script, ending)}\n${this.#endPart}\n}\n`)
    return this.#answer(output)
  }

  /** Resolves to the exit code at the end of a part, or to `SSH_FAILED` if the shell exited first, whatever its own
   * exit code. */
  async #answer(output: OutputListener): Promise<number> {
    const answered = Promise.all([this.#stdout(output.stdout), this.#stderr(output.stderr)])
    const ended = this.#ssh.exited.then(() => [SSH_FAILED])
    const [code] = await Promise.race([answered, ended])
    this.lastOutputAt = Date.now()
    return code!
  }

  /** Stops reading the output, which makes the script wait when it prints. */
  pause(): void {
    this.#ssh.stdout.pause()
    this.#ssh.stderr.pause()
  }

  resume(): void {
    this.#ssh.stdout.resume()
    this.#ssh.stderr.resume()
  }

  /** Ends the shell and its running script, and waits until both have exited. */
  async end(): Promise<void> {
    this.isOpen = false
    this.#ssh.stdin.write('exit\n')
    await Promise.race([this.#ssh.exited.catch(() => {}), pause(SCRIPT_END_MS, undefined, { ref: false })])
    await this.#ssh.end()
  }

  kill(): void {
    this.isOpen = false
    this.#ssh.kill()
  }
}

interface Connection {
  target: string
  since: number
  ssh: Promise<{ args: string[]; env: NodeJS.ProcessEnv; settings: string }>
  idle: Shell[]
  /** Callers that wait for a free shell. */
  waiting: { serve(shell: Shell): void; fail(error: unknown): void }[]
  /** Number of shells that are being opened. */
  opening: number
  /** The shell that establishes the connection for all others. */
  first?: Promise<Shell>
  /** Seconds that the login files took for the first shell. `undefined` until the connection has worked. */
  loginSeconds?: number
  /** Environment of the user's terminal on the host, read once. `until` is the time until which scripts wait for it. */
  shellEnvironment?: { until: number; settings: Promise<HostShellEnvironment>; shell?: Shell }
}

const connections = new Map<string, Connection>()

function connectionTo(target: string): Connection {
  const known = connections.get(target)
  if (known && Date.now() - known.since < MAX_CONNECTION_AGE_MS) return known
  if (known) forget(known)
  const prepare = async () => {
    await shellEnvironmentReady()
    const env = await workspaceExecutorProcessEnv()
    const settings = await settingsFor(target, env)
    return { env, settings, args: [...sshArgs, ...sharingArgs(target, settings), '--', target, 'sh -s'] }
  }
  const connection: Connection = {
    target,
    since: Date.now(),
    ssh: prepare(),
    idle: [],
    waiting: [],
    opening: 0,
  }
  connections.set(target, connection)
  return connection
}

const hasWorked = ({ loginSeconds }: Connection) => loginSeconds !== undefined

const isCurrent = (connection: Connection) => connections.get(connection.target) === connection

/** Makes the next command open a new connection. Running scripts continue on the old one, in case it recovers. */
function forget(connection: Connection): void {
  if (isCurrent(connection)) connections.delete(connection.target)
  for (const shell of connection.idle.splice(0)) shell.end()
  connection.shellEnvironment?.shell?.end()
}

const lostConnection =
  '\nThe connection to the SSH host was lost. What ran there may have finished all the same, or still run.'

/** Returns the error for a host that does not respond. The text is the same for all commands and timeouts. */
export function unresponsiveHostError(): CommandError {
  const sentence = 'The SSH host does not answer. Check the network and the VPN, then try again.'
  return new CommandError(sentence, { code: SSH_FAILED, limit: 'time', stdout: '', stderr: sentence })
}

/** Waits until a shell has read its login files and all earlier input. Rejects after the given number of seconds. */
async function answer(connection: Connection, shell: Shell, seconds: number): Promise<void> {
  let isUnresponsive = false
  const ask = (output: OutputListener) => ({
    exited: shell.ask(output).then((code) => ({ code, signal: null })),
    async end() {
      isUnresponsive = true
      unresponsiveHosts.add(connection.target)
      forget(connection)
      shell.kill()
    },
    kill: () => shell.kill(),
  })
  try {
    await outputOf(['ssh', connection.target], { timeoutMs: seconds * 1000 }, ask)
  } catch (error) {
    throw isUnresponsive ? unresponsiveHostError() : error
  }
}

async function openShell(connection: Connection): Promise<Shell> {
  // The first shell connects, and the others then share its connection. They wait for three seconds at most, in case
  // the host has problems.
  if (connection.first && !hasWorked(connection))
    await Promise.race([connection.first, pause(3000, undefined, { ref: false })])
  const open = async () => {
    const { args, env } = await connection.ssh
    const shell = new Shell(args, env)
    const start = Date.now()
    const { loginSeconds } = connection
    const limit = loginSeconds === undefined ? hostTimeouts.first : hostTimeouts.later + 2 * loginSeconds
    await answer(connection, shell, limit)
    connection.loginSeconds ??= (Date.now() - start) / 1000
    return shell
  }
  const opening = open()
  connection.first ??= opening
  return opening
}

async function addShell(connection: Connection): Promise<void> {
  connection.opening++
  for (let tries = 1; ; tries++)
    try {
      const shell = await openShell(connection)
      connection.opening--
      releaseShell(connection, shell)
      return openNeeded(connection)
    } catch (error) {
      const isNeeded = connection.waiting.length >= connection.opening
      // Hosts refuse some connections while many are being opened. Meanwhile a running shell may become free.
      if (isNeeded && hasWorked(connection) && isCurrent(connection) && tries < MAX_REFUSED) {
        await pause(tries * 300 * (0.5 + Math.random()))
        continue
      }
      connection.opening--
      for (const { fail } of connection.waiting.splice(connection.opening)) fail(error)
      return
    }
}

function openNeeded(connection: Connection): void {
  if (connection.opening < Math.min(connection.waiting.length, MAX_OPENING)) addShell(connection)
}

/** Resolves to a new shell, or to one that becomes free earlier, since login files may take long. */
const nextFreeShell = (connection: Connection) =>
  new Promise<Shell>((serve, fail) => {
    connection.waiting.push({ serve, fail })
    openNeeded(connection)
  })

/** Returns a shell that has just responded, so a script sent to it will reach the host. */
async function acquireShell(target: string): Promise<{ connection: Connection; shell: Shell }> {
  const connection = connectionTo(target)
  const isKnown = hasWorked(connection)
  try {
    let shell = connection.idle.pop()
    while (shell && !shell.isOpen) shell = connection.idle.pop()
    if (!shell) return { connection, shell: await nextFreeShell(connection) }
    if (Date.now() - shell.lastOutputAt > hostTimeouts.unasked * 1000)
      await answer(connection, shell, hostTimeouts.later / 2)
    return { connection, shell }
  } catch (error) {
    forget(connection)
    if (isKnown && error instanceof CommandError) return acquireShell(target)
    throw error
  }
}

function releaseShell(connection: Connection, shell: Shell): void {
  if (!shell.isOpen) return
  const next = connection.waiting.shift()
  if (next) next.serve(shell)
  else if (isCurrent(connection)) markShellIdle(connection, shell)
  else shell.end()
}

function markShellIdle(connection: Connection, shell: Shell): void {
  connection.idle.push(shell)
  const { lastOutputAt } = shell
  const endUnused = () => {
    const index = connection.idle.indexOf(shell)
    if (index < 0 || shell.lastOutputAt !== lastOutputAt) return
    connection.idle.splice(index, 1)
    shell.end()
  }
  setTimeout(endUnused, IDLE_MS).unref()
}

/** Rejects unless the host responds now or has just responded. If the user's SSH settings for the host have changed, a
 * new connection is opened with the new settings. */
export async function reachHost(target: string): Promise<void> {
  const known = connections.get(target)
  if (known) {
    const { env, settings } = await known.ssh
    if ((await settingsFor(target, env)) !== settings) forget(known)
  }
  const { connection, shell } = await acquireShell(target)
  releaseShell(connection, shell)
}

const noEnvironment: HostShellEnvironment = { common: '', own: '' }

/** Hosts whose login files did not finish the last time. */
const hostsWithoutAnswer = new Set<string>()

/** Returns shell code that sets the environment of the user's terminal on the host. Login files may take long. Files
 * that never finish delay scripts only for a limited time, and only once. */
function shellEnvironmentOf(connection: Connection): Promise<HostShellEnvironment> {
  const patience = hostsWithoutAnswer.has(connection.target) ? 0 : hostTimeouts.shellEnvironment * 1000
  connection.shellEnvironment ??= { until: Date.now() + patience, settings: askHostShell(connection) }
  const { until, settings } = connection.shellEnvironment
  return Promise.race([settings, pause(Math.max(until - Date.now(), 0), noEnvironment, { ref: false })])
}

async function askHostShell(connection: Connection): Promise<HostShellEnvironment> {
  hostsWithoutAnswer.add(connection.target)
  const settings = await hostShellEnvironment((script, output) => {
    const taken = nextFreeShell(connection)
    const run = async () => {
      const shell = await taken
      connection.shellEnvironment!.shell = shell
      await shell.run(script, output, { isAttached: true })
      await shell.end()
    }
    return { exited: run(), end: () => taken.then((shell) => shell.end()) }
  })
  if (settings !== undefined) hostsWithoutAnswer.delete(connection.target)
  else logMainEvent('warn', 'app', 'terminal_environment_unknown', { target: connection.target })
  return settings ?? noEnvironment
}

/** Runs a script on a host like a local program. Login files can take a second, so shells stay open for the next
 * script, and spare ones are opened in advance. Callers can therefore make any number of requests, each of which costs
 * one round trip. Concurrent requests get a shell each. An attached script ends with the connection. Its shell is not
 * reused, since processes that the script leaves behind may still print. */
export function startOnHost(target: string, script: string, output: OutputListener, isAttached = false) {
  let shell: Shell | undefined
  let ended = false
  const work = async () => {
    // Start reading the environment first. Otherwise its shell would be opened after the one for the script.
    void shellEnvironmentOf(connectionTo(checkedSshTarget(target)))
    const taken = await acquireShell(target)
    const { connection } = taken
    const { common, own } = await shellEnvironmentOf(connection)
    if (ended) {
      releaseShell(connection, taken.shell)
      return { code: null, signal: null }
    }
    shell = taken.shell
    for (let free = connection.idle.length + connection.opening; free < FREE_SHELLS; free++)
      addShell(connection)
    const settings = isAttached ? common + own : common
    const code = await shell.run(settings + script, output, { isAttached, withOtherGroups: isAttached })
    const isUnsure = code === SSH_FAILED
    if (isUnsure) output.stderr(Buffer.from(lostConnection))
    // Open a new connection after a missing program: the user will install it, and new login files may change the
    // search path. Agents often try programs that do not exist, so for them only older connections are replaced.
    if (code === 127 && !(isAttached && Date.now() - connection.since < MIN_RENEWAL_MS)) forget(connection)
    if (isAttached) shell.end()
    else releaseShell(connection, shell)
    return { code, signal: null, isUnsure }
  }
  const exited = work()
  exited.catch(() => {})
  return {
    exited,
    async end() {
      ended = true
      await shell?.end()
    },
    kill() {
      ended = true
      shell?.kill()
    },
    pause: () => shell?.pause(),
    resume: () => shell?.resume(),
  }
}
