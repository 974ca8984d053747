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

/** Pipes can stay open after the exit: a daemon that the program left behind holds them. */
const QUIET_AFTER_EXIT_MS = 500
/** Node cannot join more than 512 MiB into one text. */
const MAX_OUTPUT_BYTES = 256 * 1024 * 1024

const windows = process.platform === 'win32'

interface StartOptions {
  cwd?: string
  /** The whole environment of the child; absent means our own. */
  env?: NodeJS.ProcessEnv
  /** Only the program itself is ended, not what it has started. */
  alone?: boolean
  /** It runs commands, which have to be noted. */
  isAgent?: boolean
}

export interface Exit {
  code: number | null
  signal: NodeJS.Signals | null
  isUnsure?: boolean
}

interface EndOptions {
  /** Lets an agent stop its work, once it is noted what has to end. */
  stop?: () => unknown
  /** Asks the program to end, before it gets a signal. */
  ask?: () => void
}

export interface LiveProcess {
  pid: number | undefined
  stdin: Writable
  /** Gives texts; a character that arrives in two pieces stays whole. */
  stdout: Readable
  stderr: Readable
  /** Settles when the program has ended and its output has come in. Fails when it could not be started; that
   * needs no listener. */
  exited: Promise<Exit>
  /** Notes the commands that an agent runs now, for nobody finds the children of a parent that has gone. Answers whether
   * there may be more to note. */
  note(): Promise<boolean>
  /** Asks the program to end, with its whole process group, forces what is left after a few seconds, and waits until it is
   * gone. The commands that an agent still runs are ended before it, in the same way. */
  end(how?: EndOptions): Promise<void>
  /** Ends all of that by force, at once. */
  kill(): void
}

/** Starts a program without a shell, as the head of its own process tree. */
export function start(command: string, args: readonly string[], options: StartOptions = {}): LiveProcess {
  const live = launch(command, args, options)
  live.stdout.setEncoding('utf8')
  live.stderr.setEncoding('utf8')
  return live
}

/** As `start`, for output that is no text. */
export function launch(command: string, args: readonly string[], options: StartOptions): LiveProcess {
  const mark = options.isAgent && randomUUID()
  const env = mark ? { ...(options.env ?? process.env), [agentMark]: mark } : (options.env ?? process.env)
  let child: ReturnType<typeof spawn>
  try {
    child = spawn(windows ? programPath(command, env) : command, args, {
      cwd: options.cwd,
      env,
      // A group of its own can be ended as a whole, and without a terminal nothing below can ask there.
      detached: !windows,
      windowsHide: true,
      stdio: 'pipe',
    })
  } catch (error) {
    // An argument that is too long or holds a NUL character fails here, not by an event.
    return neverStarted(error)
  }
  const stdin = child.stdin ?? closedStream()
  const stdout = child.stdout ?? closedStream()
  const stderr = child.stderr ?? closedStream()
  // A program that ends before it has read its input breaks the pipe; its exit tells the story.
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
  // Whoever writes to a program that never started learns of it by `exited`.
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

/** Node reports a missing working directory as a missing program. */
function startError(error: NodeJS.ErrnoException, cwd: string | undefined): Error {
  if (error.code !== 'ENOENT' || cwd === undefined || existsSync(cwd)) return error
  return new Error(`Working directory does not exist: ${cwd}`)
}

/** Calls back once the streams have been silent for a while. */
function whenQuiet(streams: Readable[], done: () => void): void {
  let heard = false
  const hear = () => {
    heard = true
  }
  const check = () =>
    // A late timer runs before output that already waits is read: let that come first.
    setImmediate(() => {
      if (heard) return wait()
      for (const stream of streams) stream.off('data', hear)
      done()
    })
  const wait = () => {
    heard = false
    setTimeout(check, QUIET_AFTER_EXIT_MS).unref()
  }
  // Listening for data sets a stream going, so only those that somebody reads already are heard.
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

/** What ends a running program before its time, and who hears of its progress. */
export interface FollowOptions {
  timeoutMs?: number
  signal?: AbortSignal
  /** Ends it as well, when nobody has to wait for it any longer. */
  until?: AbortSignal
  /** Gets each new line of standard error, also those that overwrite one another. */
  onProgress?: (line: string) => void
}

interface RunOptions extends StartOptions, FollowOptions {
  /** Text for the program's standard input, which is closed after it. */
  input?: string
}

export interface CommandOutput {
  stdout: string
  stderr: string
}

/** How a program ended, with what it had printed until then. */
interface Ending extends CommandOutput {
  code: number | null
  /** What ended it, where that was no code. */
  signal?: NodeJS.Signals | null
  /** Which limit of ours it went beyond. */
  limit?: 'time' | 'output'
  /** Nobody heard its end: it may have done its work all the same. */
  isUnsure?: boolean
}

/** A program that ran and did not end well. */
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

/** Runs a program to its end and collects what it prints. */
export async function run(
  command: string,
  args: readonly string[],
  options: RunOptions = {},
): Promise<CommandOutput> {
  const { stdout, stderr } = await runForBytes(command, args, options)
  return { stdout: stdout.toString('utf8'), stderr }
}

/** As `run`, for programs whose output is no text. */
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

/** Collects what a command prints until it ends. Ends it when its time is over or somebody cancels it. */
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
    // `cmd.exe`, which hooks may run, prints in the encoding of the system.
    const errors = await readableText(Buffer.concat(stderr))
    if (exit.code !== 0) throw commandFailure(command, args, { ...exit, ...printed(), stderr: errors })
    return { stdout: Buffer.concat(stdout), stderr: errors }
  } finally {
    clearTimeout(timer)
    for (const one of [signal, until]) one?.removeEventListener('abort', cancel)
    forget?.()
  }
}

/** Cuts what arrives into lines, a carriage return counting as an end, and reports each change once. */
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

/** Ends by force everything that `run` started with this signal and that still runs. */
export function killRunning(signal: AbortSignal): void {
  for (const child of runningUnder.get(signal) ?? []) child.kill()
}

export const abortError = () => Object.assign(new Error('Operation cancelled.'), { name: 'AbortError' })

export const isAbortError = (error: unknown) => error instanceof Error && error.name === 'AbortError'

export function throwIfAborted(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw abortError()
}
