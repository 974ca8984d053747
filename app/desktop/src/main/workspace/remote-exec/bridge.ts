import { createHash, randomBytes } from 'node:crypto'
import { chmod } from 'node:fs/promises'
import { createServer, type Server, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setImmediate as nextRound } from 'node:timers/promises'
import { redactSecrets } from '@quillmere/domain/secrets'
import { normalizeWorkspaceLocation } from '@quillmere/domain/workspace-location'
import type { WorkspaceLocation } from '@quillmere/domain/workspace-records'
import { logMainEvent } from '../../shell/log.ts'
import { changeSearchPath, prependPath } from '../child-env.ts'
import { formatSshError, isUnreachable, startAttachedCommand } from '../ssh.ts'
import { SSH_FAILED } from '../ssh-shells.ts'
import { type RemoteExecRequest, writePart } from './wire.ts'

const windows = process.platform === 'win32'
/** Maximum length of a socket path in bytes. The system refuses longer paths. */
const MAX_SOCKET_PATH = 100
/** Exit code of `ssh` when it fails itself. */
const NOT_REACHED = 255

export interface RemoteExecBridge {
  /** Folder of the command. Agents must not have write access, since others run the command with more rights. */
  binDir: string
  clientPath: string
  /** Shell file that adds the command to the search path, for agents whose shells reset that path. */
  pathFile: string
  nodePath: string
  remoteCwd: string
  socketPath: string
  target: string
  token: string
  /** Accepts no new commands. Running commands end by themselves or when their callers exit. If callers have exited
   * already, resolves after their commands have ended. */
  dispose(): Promise<void>
}

interface BridgeContext {
  remoteCwd: string
  token: string
  /** Included in every log entry. */
  details: { taskId: string; target: string }
  /** Commands that are being ended because their callers have exited. */
  ending: Set<Promise<unknown>>
}

const log = (level: 'debug' | 'info' | 'warn', event: string, details: object) =>
  logMainEvent(level, 'codex.remote_exec', event, details)

/** Lets a local agent run commands on the host of its SSH workspace. Resolves to `undefined` for a local workspace. */
export async function createRemoteExecBridge(input: {
  location: WorkspaceLocation
  binDir: string
  nodePath: string
  remoteCwd: string
  taskId: string
}): Promise<RemoteExecBridge | undefined> {
  const location = normalizeWorkspaceLocation(input.location)
  if (location.kind === 'local') return undefined
  const { binDir, nodePath, remoteCwd, taskId } = input
  const { target } = location
  const token = randomBytes(24).toString('hex')
  const socketPath = socketPathFor(token)
  const context: BridgeContext = { remoteCwd, token, details: { taskId, target }, ending: new Set() }
  const server = createServer((socket) => handleRemoteExecSocket(socket, context))
  await listen(server, socketPath)
  log('info', 'bridge_started', { taskId, target, remoteCwd })
  return {
    binDir,
    clientPath: join(binDir, 'command.cjs'),
    pathFile: join(binDir, 'path.sh'),
    nodePath,
    remoteCwd,
    socketPath,
    target,
    token,
    async dispose() {
      server.close()
      // Wait for the "close" events of callers that have just been ended.
      await nextRound()
      await Promise.all(context.ending)
    },
  }
}

function socketPathFor(token: string): string {
  const hash = createHash('sha256').update(token).digest('hex')
  const name = `quillmere-remote-exec-${process.pid}-`
  if (windows) return `\\\\.\\pipe\\${name}${hash.slice(0, 12)}`
  const path = join(tmpdir(), `${name}${hash.slice(0, 16)}.sock`)
  return Buffer.byteLength(path) > MAX_SOCKET_PATH ? join('/tmp', `${name}${hash.slice(0, 16)}.sock`) : path
}

async function listen(server: Server, path: string): Promise<void> {
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject)
    server.listen(path, resolve)
  })
  if (!windows) await chmod(path, 0o600).catch(() => {})
}

/** Configures an agent's environment for the bridge, with the command first in the search path. */
export function applyRemoteExecBridgeEnv(env: NodeJS.ProcessEnv, bridge: RemoteExecBridge): void {
  env.QUILLMERE_REMOTE_EXEC_SOCKET = bridge.socketPath
  env.QUILLMERE_REMOTE_EXEC_TOKEN = bridge.token
  env.QUILLMERE_REMOTE_EXEC_CLIENT = bridge.clientPath
  env.QUILLMERE_REMOTE_EXEC_NODE = bridge.nodePath
  env.QUILLMERE_REMOTE_EXEC_CWD = bridge.remoteCwd
  env.QUILLMERE_REMOTE_EXEC_TARGET = bridge.target
  changeSearchPath(env, (value) => prependPath(value, bridge.binDir))
}

/** Handles a connection. It carries one command, which ends when its caller exits. */
function handleRemoteExecSocket(socket: Socket, context: BridgeContext): void {
  let line = ''
  socket.setEncoding('utf8')
  socket.on('error', (error) => {
    log('warn', 'socket_failed', { ...context.details, error: redactSecrets(error.message) })
  })
  const gather = (text: string) => {
    line += text
    if (!text.includes('\n')) return
    socket.off('data', gather)
    // Keep reading, or the socket does not report that the caller has closed it.
    socket.resume()
    runRemoteExecRequest(line, socket, context).catch((error) => {
      const text = redactSecrets(formatSshError(error))
      log('warn', 'command_failed', { ...context.details, error: text })
      answer(socket, isUnreachable(error) ? NOT_REACHED : 1, text)
    })
  }
  socket.on('data', gather)
}

function answer(socket: Socket, code: number, error = ''): void {
  if (!socket.writable) return
  if (error) socket.write(writePart('stderr', Buffer.from(`${error}\n`)))
  socket.end(writePart('code', Buffer.from(`${code}`)))
}

/** Runs the command of a request. The command line and the output may contain secrets of any form, so neither is
 * logged. */
async function runRemoteExecRequest(line: string, socket: Socket, context: BridgeContext): Promise<void> {
  const { token, cwd, command, input }: RemoteExecRequest = JSON.parse(line)
  if (token !== context.token) return answer(socket, 1, 'Invalid remote exec token.')
  if (![command].flat()[0]?.trim()) return answer(socket, 1, 'Remote command is required.')
  const wanted = { cwd: cwd || context.remoteCwd, command, input }
  const details = { ...context.details, cwd: wanted.cwd }
  log('debug', 'command_started', details)
  // Pause the command while its caller reads more slowly than the host writes, such as a program that compresses.
  const forward = (kind: 'stdout' | 'stderr') => (chunk: Buffer) => {
    if (chunk.length > 0 && socket.writable && !socket.write(writePart(kind, chunk))) running.pause()
  }
  const output = { stdout: forward('stdout'), stderr: forward('stderr') }
  const running = startAttachedCommand(context.details.target, wanted, output)
  socket.on('drain', running.resume)
  const end = () => {
    running.resume()
    const ended = running.end()
    context.ending.add(ended)
    void ended.finally(() => context.ending.delete(ended))
  }
  socket.once('close', end)
  const { code } = await running.exited
  socket.off('close', end)
  log(code === 0 ? 'debug' : 'warn', 'command_finished', { ...details, exitCode: code })
  answer(socket, code === SSH_FAILED ? NOT_REACHED : (code ?? 1))
}
