import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { PassThrough, type Readable, type Writable } from 'node:stream'
import { StringDecoder } from 'node:string_decoder'
import { setTimeout as pause } from 'node:timers/promises'
import spawn from 'cross-spawn'
import { logMainEvent } from '../shell/log.ts'
import { readableText } from './files/readable-text.ts'
import {
  agentMark,
  endCommands,
  endPolitely,
  groupTree,
  killLostSandboxes,
  noCommands,
  POLITE_END_MS,
  type ProcessTree,
} from './process-tree.ts'
import { holdTree } from './windows-tree.ts'

/** Time without new output after which the output of an exited program counts as complete. The pipes may never close,
 * because a daemon that the program left behind can hold them open. */
const QUIET_AFTER_EXIT_MS = 500
/** Maximum output of a program. Node cannot join more than 512 MiB into one string. */
const MAX_OUTPUT_BYTES = 256 * 1024 * 1024

const windows = process.platform === 'win32'

interface StartOptions {
  cwd?: string
  /** The whole environment of the child process. Defaults to the application's own. */
  env?: NodeJS.ProcessEnv
  /** True if only the program itself may be ended, not the processes it has started. */
  alone?: boolean
  /** True for an agent. The commands that it runs are recorded, so that they can be ended as well. */
  isAgent?: boolean
}

export interface Exit {
  code: number | null
  signal: NodeJS.Signals | null
  isUnsure?: boolean
}

interface EndOptions {
  /** Makes an agent stop working. Called after its running commands have been recorded. */
  stop?: () => unknown
  /** Asks the program to exit. Called before it gets a signal. */
  ask?: () => void
}

export interface LiveProcess {
  pid: number | undefined
  stdin: Writable
  /** Emits strings. A character that is split between two chunks stays whole. */
  stdout: Readable
  stderr: Readable
  /** Resolves when the program has exited and its output has arrived. Rejects if the program could not be started; that
   * rejection need not be handled. */
  exited: Promise<Exit>
  /** Records the commands that an agent is running now, because children cannot be found once their parent has exited.
   * Resolves to `true` if there may be more to record later. */
  note(): Promise<boolean>
  /** Asks the program and its process group to exit, kills what is left after a few seconds, and resolves when all have
   * exited. Commands that an agent is still running are ended first, in the same way. */
  end(how?: EndOptions): Promise<void>
  /** Kills the program, its process group and the recorded commands at once. */
  kill(): void
}

/** Starts a program without a shell, as the root of its own process tree. */
export function start(command: string, args: readonly string[], options: StartOptions = {}): LiveProcess {
  const live = launch(command, args, options)
  live.stdout.setEncoding('utf8')
  live.stderr.setEncoding('utf8')
  return live
}

/** Like `start`, but for binary output. */
export function launch(command: string, args: readonly string[], options: StartOptions): LiveProcess {
  const mark = options.isAgent && randomUUID()
  const env = mark ? { ...(options.env ?? process.env), [agentMark]: mark } : (options.env ?? process.env)
  let child: ReturnType<typeof spawn>
  try {
    child = spawn(windows ? programPath(command, env) : command, args, {
      cwd: options.cwd,
      env,
      // A separate process group can be ended as a whole. Without a terminal, no child process can prompt for input.
      detached: !windows,
      windowsHide: true,
      stdio: 'pipe',
    })
  } catch (error) {
    // An argument that is too long or contains a NUL character throws here instead of emitting an event.
    return neverStarted(error)
  }
  const stdin = child.stdin ?? closedStream()
  const stdout = child.stdout ?? closedStream()
  const stderr = child.stderr ?? closedStream()
  // The pipe breaks if a program exits before it has read its input. `exited` reports the reason.
  for (const stream of [stdin, stdout, stderr]) stream.on('error', () => {})

  const exited = new Promise<Exit>((resolve, reject) => {
    child.once('error', (error) => {
      if (child.pid === undefined) reject(startError(error, options.cwd))
    })
    child.once('close', (code, signal) => resolve({ code, signal }))
    child.once('exit', (code, signal) => whenQuiet([stdout, stderr], () => resolve({ code, signal })))
  })
  exited.catch(() => {})

  const { pid } = child
  if (pid === undefined) return { pid, stdin, stdout, stderr, exited, ...nothingToEnd }
  const { program, findCommands } = treeOf(pid, options)
  child.once('exit', program.isGone)
  let commands = noCommands
  let isNoted = false
  const note = async () => {
    const found = isNoted ? undefined : await findCommands()
    if (found && !isNoted) commands = found
    return found !== undefined
  }
  let ending: Promise<void> | undefined
  return {
    pid,
    stdin,
    stdout,
    stderr,
    exited,
    note,
    end({ stop, ask } = {}) {
      ending ??= (async () => {
        if (options.isAgent) await note()
        isNoted = true
        await stop?.()
        await endCommands(commands, program)
        ask?.()
        if (ask) await Promise.race([exited, pause(POLITE_END_MS, undefined, { ref: false })])
        await endPolitely(program)
        for (let tries = 0; mark && tries < 50 && killLostSandboxes(mark); tries++) await pause(20)
      })()
      return ending
    },
    kill() {
      for (const one of [program, ...Object.values(commands).flat()]) one.send('SIGKILL')
      if (mark) killLostSandboxes(mark)
    },
  }
}

const nothingToEnd = {
  note: async () => false,
  end: async () => {},
  kill: () => {},
}

function closedStream(): PassThrough {
  const stream = new PassThrough()
  // Ignore write errors: `exited` reports that the program never started.
  stream.on('error', () => {})
  stream.end()
  return stream
}

function neverStarted(error: unknown): LiveProcess {
  const exited = Promise.reject(error)
  exited.catch(() => {})
  return {
    pid: undefined,
    stdin: closedStream(),
    stdout: closedStream(),
    stderr: closedStream(),
    exited,
    ...nothingToEnd,
  }
}

/** Returns a clear error for a missing working directory, which Node reports as a missing program. */
function startError(error: NodeJS.ErrnoException, cwd: string | undefined): Error {
  if (error.code !== 'ENOENT' || cwd === undefined || existsSync(cwd)) return error
  return new Error(`Working directory does not exist: ${cwd}`)
}

/** Calls `done` once the streams have been idle for a while. */
function whenQuiet(streams: Readable[], done: () => void): void {
  let heard = false
  const hear = () => {
    heard = true
  }
  const check = () =>
    // A late timer runs before output that is already waiting is read, so let that output arrive first.
    setImmediate(() => {
      if (heard) return wait()
      for (const stream of streams) stream.off('data', hear)
      done()
    })
  const wait = () => {
    heard = false
    setTimeout(check, QUIET_AFTER_EXIT_MS).unref()
  }
  // A "data" listener starts a paused stream, so listen only to streams that are being read already.
  for (const stream of streams) if (stream.readableFlowing) stream.on('data', hear)
  wait()
}

function treeOf(pid: number, { alone = false, isAgent = false }: StartOptions): ProcessTree {
  if (!windows) return groupTree(pid, alone)
  try {
    return holdTree(pid, isAgent)
  } catch (error) {
    logMainEvent('warn', 'process', 'tree_not_held', { error })
    return groupTree(pid, true)
  }
}

/** Windows looks into the working directory before the search path, so a program that lies in a repository
 * would run in place of the real one. */
function programPath(command: string, env: NodeJS.ProcessEnv): string {
  if (/[\\/]/.test(command)) return command
  const path = Object.entries(env).find(([name]) => name.toUpperCase() === 'PATH')?.[1] ?? ''
  const found = findProgram(command, path.split(delimiter), (env.PATHEXT ?? '.COM;.EXE;.BAT;.CMD').split(';'))
  if (found) return found
  throw Object.assign(new Error(`spawn ${command} ENOENT`), { code: 'ENOENT' })
}

export function findProgram(name: string, folders: string[], extensions: string[]): string | undefined {
  const names = extensions.some((extension) => name.toLowerCase().endsWith(extension.toLowerCase()))
    ? [name]
    : extensions.map((extension) => name + extension)
  return folders
    .filter(Boolean)
    .flatMap((folder) => names.map((file) => join(folder, file)))
    .find((file) => existsSync(file))
}

/** Limits for a running program, and a listener for its progress. */
export interface FollowOptions {
  timeoutMs?: number
  signal?: AbortSignal
  /** Also ends the program when aborted, because its result is no longer needed. */
  until?: AbortSignal
  /** Called with each new line of standard error, including lines that overwrite one another. */
  onProgress?: (line: string) => void
}

interface RunOptions extends StartOptions, FollowOptions {
  /** Text for the program's standard input, which is closed afterwards. */
  input?: string
}

export interface CommandOutput {
  stdout: string
  stderr: string
}

/** How a program ended, and what it had printed until then. */
interface Ending extends CommandOutput {
  code: number | null
  /** The signal that ended the program, if it has no exit code. */
  signal?: NodeJS.Signals | null
  /** The limit of the application that the program exceeded. */
  limit?: 'time' | 'output'
  /** The program's exit was not observed: it may have finished its work all the same. */
  isUnsure?: boolean
}

/** Thrown when a program fails, is killed or exceeds a limit. */
export class CommandError extends Error implements Ending {
  override name = 'CommandError'
  readonly code
  readonly signal
  readonly limit
  readonly isUnsure
  readonly stdout
  readonly stderr
  constructor(message: string, { code, signal, limit, isUnsure, stdout, stderr }: Ending) {
    super(message)
    this.code = code
    this.signal = signal
    this.limit = limit
    this.isUnsure = isUnsure
    this.stdout = stdout
    this.stderr = stderr
  }
}

export function commandFailure(command: string, args: readonly string[], ending: Ending): CommandError {
  const line = [command, ...args].join(' ')
  const message = `${line} failed with code ${ending.code ?? 'unknown'}: ${ending.stderr || ending.stdout}`
  return new CommandError(message.trim(), ending)
}

/** Runs a program until it exits and collects its output. */
export async function run(
  command: string,
  args: readonly string[],
  options: RunOptions = {},
): Promise<CommandOutput> {
  const { stdout, stderr } = await runForBytes(command, args, options)
  return { stdout: stdout.toString('utf8'), stderr }
}

/** Like `run`, but for binary output. */
export async function runForBytes(
  command: string,
  args: readonly string[],
  options: RunOptions = {},
): Promise<{ stdout: Buffer; stderr: string }> {
  throwIfAborted(options.signal)
  const child = launch(command, args, options)
  try {
    return await outputOf([command, ...args], options, (output) => {
      child.stdout.on('data', output.stdout)
      child.stderr.on('data', output.stderr)
      child.stdin.end(options.input)
      return child
    })
  } finally {
    child.stdout.destroy()
    child.stderr.destroy()
  }
}

export interface OutputListener {
  stdout(chunk: Buffer): void
  stderr(chunk: Buffer): void
}

type Running = Pick<LiveProcess, 'exited' | 'end' | 'kill'>

/** Collects the output of a command until it exits. Ends the command on a timeout or when it is cancelled. */
export async function outputOf(
  [command = '', ...args]: readonly string[],
  { signal, until, timeoutMs, onProgress }: FollowOptions,
  begin: (output: OutputListener) => Running,
): Promise<{ stdout: Buffer; stderr: string }> {
  throwIfAborted(signal)
  const stdout: Buffer[] = []
  const stderr: Buffer[] = []
  let size = 0
  const collect = (chunks: Buffer[]) => (chunk: Buffer) => {
    size += chunk.length
    if (size <= MAX_OUTPUT_BYTES) chunks.push(chunk)
    else stop(beyond('output', `${command} printed more than can be read.`))
  }
  const printed = () => ({
    stdout: Buffer.concat(stdout).toString('utf8'),
    stderr: Buffer.concat(stderr).toString('utf8'),
  })
  const beyond = (limit: Ending['limit'], message: string) =>
    new CommandError(message, { code: null, limit, ...printed() })
  const collectErrors = collect(stderr)
  const readProgress = onProgress && progressReader(onProgress)
  const running = begin({
    stdout: collect(stdout),
    stderr(chunk) {
      collectErrors(chunk)
      readProgress?.(chunk)
    },
  })

  let stopping = false
  let stop!: (reason: Error) => void
  const stopped = new Promise<never>((_, reject) => {
    stop = (reason) => {
      stopping = true
      running.end().then(() => reject(reason))
    }
  })
  stopped.catch(() => {})
  const cancel = () => stop(abortError())
  for (const one of [signal, until]) one?.addEventListener('abort', cancel, { once: true })
  const forget = signal && remember(signal, running)
  const timeOut = () => stop(beyond('time', `${command} timed out after ${timeoutMs}ms.`))
  const timer = timeoutMs === undefined ? undefined : setTimeout(timeOut, timeoutMs)
  try {
    const exit = await Promise.race([running.exited, stopped])
    if (stopping) await stopped
    // `cmd.exe`, which hooks may run, prints in the system's encoding.
    const errors = await readableText(Buffer.concat(stderr))
    if (exit.code !== 0) throw commandFailure(command, args, { ...exit, ...printed(), stderr: errors })
    return { stdout: Buffer.concat(stdout), stderr: errors }
  } finally {
    clearTimeout(timer)
    for (const one of [signal, until]) one?.removeEventListener('abort', cancel)
    forget?.()
  }
}

/** Returns a function that splits output into lines and reports each changed line once. A carriage return also ends a
 * line. */
function progressReader(report: (line: string) => void): (chunk: Buffer) => void {
  const decoder = new StringDecoder('utf8')
  let rest = ''
  let last = ''
  return (chunk) => {
    const lines = (rest + decoder.write(chunk)).split(/[\r\n]/)
    rest = lines.pop() ?? ''
    for (const line of lines.map(withoutColours)) {
      if (!line || line === last) continue
      last = line
      report(line)
    }
  }
}

const withoutColours = (text: string) => text.replace(/\u001b\[[\d;]*m/g, '').trim()

const runningUnder = new WeakMap<AbortSignal, Set<Running>>()

function remember(signal: AbortSignal, child: Running): () => void {
  const children = runningUnder.get(signal) ?? new Set()
  runningUnder.set(signal, children.add(child))
  return () => children.delete(child)
}

/** Kills everything that `run` started with this signal and that is still running. */
export function killRunning(signal: AbortSignal): void {
  for (const child of runningUnder.get(signal) ?? []) child.kill()
}

export const abortError = () => Object.assign(new Error('Operation cancelled.'), { name: 'AbortError' })

export const isAbortError = (error: unknown) => error instanceof Error && error.name === 'AbortError'

export function throwIfAborted(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw abortError()
}
