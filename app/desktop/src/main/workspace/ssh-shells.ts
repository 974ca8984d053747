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

/** Stands for the code of a command that never answered. No command can end with it. */
export const SSH_FAILED = -1

/** How many seconds a host may keep silent. */
export const hostTimeouts = {
  /** From the connection to the login shell. Ends also what keep-alives cannot see: a host that never introduces itself,
   * and one whose home folders are away. */
  first: 120,
  /** On a connection that has worked before, beside what the login files take. After that it counts as dead. */
  later: 10,
  /** Until a shell is asked whether it is still there before it gets a script. */
  unasked: 2,
  /** Before work begins without what the user's terminal there has. It counts whenever it comes. */
  shellEnvironment: 10,
}

/** Questions are asked two and three at a time. */
const FREE_SHELLS = 2
/** Hosts usually begin to refuse connections when ten are on their way. */
const MAX_OPENING = 8
const IDLE_MS = 60_000
/** How often a host may refuse one more connection while it answers over others. */
const MAX_REFUSED = 8
/** The host ends a script by force after three seconds. */
const SCRIPT_END_MS = 5000
/** Credentials that a host was given with the connection run out. */
const MAX_CONNECTION_AGE_MS = 30 * 60_000
/** How old a connection has to be before an agent's missing program makes a new one. */
const MIN_RENEWAL_MS = 3 * 60_000

const sshArgs = [
  ...['-o', 'BatchMode=yes', '-o', 'NumberOfPasswordPrompts=0'],
  // A dead network is noticed after half a minute; a shorter gap ends no clone.
  ...['-o', 'ServerAliveInterval=5', '-o', 'ServerAliveCountMax=6'],
  // A process of its own carries a shared connection, also one that the user's settings share: the first command could
  // not end before all others, and would take them along when it is stopped.
  ...['-o', 'ControlPersist=60'],
  // Users write settings for their terminal. Each of these ends, or fills, what is to pass on scripts and answers.
  ...['-o', 'RequestTTY=no', '-o', 'RemoteCommand=none', '-o', 'PermitLocalCommand=no'],
  // Forwarded ports may be taken by such a terminal.
  ...['-o', 'ExitOnForwardFailure=no'],
]

/** Where a connection is shared. The system takes about 100 bytes, of which `ssh` needs 17 for itself. */
function freshSocketPath(): string | undefined {
  const folder = privateTemporaryFolder('ssh', 60)
  return folder && join(folder, randomUUID().slice(0, 8))
}

/** What the user's settings say of a host. */
const settingsFor = (target: string, env: NodeJS.ProcessEnv): Promise<string> =>
  run('ssh', ['-G', '--', target], { env }).then(
    ({ stdout }) => stdout,
    () => '',
  )

/** Hosts whose connection has fallen silent. The next one goes past what the user's settings share. */
const unresponsiveHosts = new Set<string>()

/** The user's own settings win where they share connections. Windows cannot share any. */
function sharingArgs(target: string, settings: string): string[] {
  const wasUnresponsive = unresponsiveHosts.delete(target)
  if (process.platform === 'win32' || (/^controlpath /m.test(settings) && !wasUnresponsive)) return []
  const path = freshSocketPath()
  return path ? ['-o', 'ControlMaster=auto', '-o', `ControlPath=${path}`] : []
}

/** Reads a stream in parts, each of which ends with the mark, a number and a NUL character. */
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

/** Where a mark may begin whose rest has not come yet. */
function cutMark(data: Buffer, mark: string): number {
  const start = data.lastIndexOf(0)
  return start >= 0 && mark.startsWith(data.toString('latin1', start)) ? start : data.length
}

/** Prints the processes below the parent of the watcher that have left its process group, as `timeout` does. None if that
 * parent has ended, as after `kill 0`: the watcher then belongs to the first process, and so does everything else. */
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

/** Prints those of `$others` that are older than three seconds: a process that has ended may have left its number to
 * another one. */
const listRemaining = `ps -A -o pid= -o etime= | awk -v others=" $others" '
index(others, " " $1 " ") && $2 !~ /^0*:0[0-2]$/ { print $1 }'`

interface Ending {
  /** Also when the connection is lost. */
  isAttached?: boolean
  /** Together with the process groups that the script has made. Those of a login file are to stay. */
  withOtherGroups?: boolean
}

const watcher = ({ isAttached, withOtherGroups }: Ending) => `trap '' TERM
TMOUT=0 read -r _${isAttached ? '' : ' || exit'}
watcher=$(exec sh -c 'echo "$PPID"')
others=${withOtherGroups ? `$(${listOtherGroups})` : ''}
kill -s TERM $others 0
sleep 3
kill -s KILL $([ "$others" ] && ${listRemaining}) 0`

/** Hosts let a command run on when its connection ends. So while a script runs, a watcher reads what the shell is told:
 * the next line ends the script. It has to be gone before the next script comes, or it would take a part of that. */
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

/** A shell on a host that takes one script after the other. */
class Shell {
  lastOutputAt = 0
  isOpen = true
  readonly #ssh: LiveProcess
  readonly #stdout
  readonly #stderr
  /** Ends a part of both outputs. */
  readonly #endPart: string
  #asked = 0

  constructor(args: string[], env: NodeJS.ProcessEnv) {
    // The first one may have started a proxy for the connection that all share.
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

  /** Settles once the shell reads what it is told. Login files that ask a question take lines for their answers, so this
   * is said until it is heard. It is answered once. */
  ask(output: OutputListener): Promise<number> {
    const number = ++this.#asked
    // A login file may have replaced `sh` by zsh.
    const asSh = '[ "$ZSH_VERSION" ] && emulate sh'
    const say = () =>
      this.#ssh.stdin.write(`\n${asSh}\n[ "$asked" = ${number} ] || { asked=${number}; ${this.#endPart}; }\n`)
    const again = setInterval(say, 1000)
    say()
    return this.#answer(output).finally(() => clearInterval(again))
  }

  /** Resolves to the script's exit code. */
  run(script: string, output: OutputListener, ending: Ending): Promise<number> {
    // In braces the shell reads all of it first: what it has not read yet would be the input of the script.
    this.#ssh.stdin.write(`{\n${endableScript(script, ending)}\n${this.#endPart}\n}\n`)
    return this.#answer(output)
  }

  /** A shell that ended before has told nothing, whatever its own code. */
  async #answer(output: OutputListener): Promise<number> {
    const answered = Promise.all([this.#stdout(output.stdout), this.#stderr(output.stderr)])
    const ended = this.#ssh.exited.then(() => [SSH_FAILED])
    const [code] = await Promise.race([answered, ended])
    this.lastOutputAt = Date.now()
    return code!
  }

  /** Lets a script wait with what it prints. */
  pause(): void {
    this.#ssh.stdout.pause()
    this.#ssh.stderr.pause()
  }

  resume(): void {
    this.#ssh.stdout.resume()
    this.#ssh.stderr.resume()
  }

  /** Ends a script, too, and waits until it has ended. */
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
  /** Those that wait for work. */
  idle: Shell[]
  /** Work that waits for the next free shell. */
  waiting: { serve(shell: Shell): void; fail(error: unknown): void }[]
  /** How many shells are on their way. */
  opening: number
  /** The one that makes the connection for all. */
  first?: Promise<Shell>
  /** How long the login files took at first; nothing before the connection has worked. */
  loginSeconds?: number
  /** What the user's terminal there has, asked once, and until when work waits for that. */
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

/** The next command makes a new connection. What still works on this one goes on, in case it recovers. */
function forget(connection: Connection): void {
  if (isCurrent(connection)) connections.delete(connection.target)
  for (const shell of connection.idle.splice(0)) shell.end()
  connection.shellEnvironment?.shell?.end()
}

const lostConnection =
  '\nThe connection to the SSH host was lost. What ran there may have finished all the same, or still run.'

/** Whatever was asked, and however long. */
export function unresponsiveHostError(): CommandError {
  const sentence = 'The SSH host does not answer. Check the network and the VPN, then try again.'
  return new CommandError(sentence, { code: SSH_FAILED, limit: 'time', stdout: '', stderr: sentence })
}

/** Waits until a shell has read its login files and whatever else was before. */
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
  // One connects, the others come after it over the same connection; but nobody waits long for a host in trouble.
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
      // Hosts refuse some while many come at once. Meanwhile a shell that works may get free.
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

/** A new shell, or one that is free before it: login files may take long. */
const nextFreeShell = (connection: Connection) =>
  new Promise<Shell>((serve, fail) => {
    connection.waiting.push({ serve, fail })
    openNeeded(connection)
  })

/** A shell that has just answered, so that a script which it is given surely reaches the host. */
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

/** Fails unless a host answers now, or has just answered. Whoever has changed the settings for it is led by the new ones
 * from here on. */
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

/** Hosts whose login files have not come to an end the last time. */
const hostsWithoutAnswer = new Set<string>()

/** Shell lines that give a script what the user's terminal on the host has. Login files may take long; those that never
 * end hold up nobody for long, and only once. */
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

/** Runs a script on a host as if it were a program here. Login files can take a second, so shells stay open and take
 * the next script, and further ones are made ready beside those that work: whoever calls need not care how many
 * questions there are, only that each takes one way to the host and back. Those that are asked side by side have a
 * shell each. An attached script ends with the connection. Its shell takes no other one, since what it leaves behind
 * may still print. */
export function startOnHost(target: string, script: string, output: OutputListener, isAttached = false) {
  let shell: Shell | undefined
  let ended = false
  const work = async () => {
    // First, so that the shell in which it is asked need not be opened after the one for the script.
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
    // Somebody will install what is missing, and new login files may say where. Agents often try what is not there.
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
