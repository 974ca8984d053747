// Ends a program together with the processes that it has started. On macOS and Linux, these processes are found by
// their process group. On Windows, they are found by `windows-tree.ts`.
import { execFile } from 'node:child_process'
import { readdirSync, readFileSync } from 'node:fs'
import { promisify } from 'node:util'

/** Time that a process has to exit by itself before it is killed. */
export const POLITE_END_MS = 3000
const FORCED_END_MS = 1000

interface ProcessHandle {
  isGone(): boolean
  send(signal: NodeJS.Signals): void
}

export interface ProcessTree {
  program: ProcessHandle
  /** Finds the commands that an agent is running. Resolves to undefined if the agent has exited. On Windows, the result
   * is empty, because `program` includes the commands. */
  findCommands(): Promise<Commands | undefined>
}

/** Processes that belong to the commands which an agent is running. */
interface Commands {
  /** Processes inside a sandbox. */
  sandboxed: ProcessHandle[]
  /** Programs that run the sandboxes, such as `bwrap`. */
  sandboxRunners: ProcessHandle[]
  others: ProcessHandle[]
}
export const noCommands: Commands = { sandboxed: [], sandboxRunners: [], others: [] }

export async function endGracefully(part: ProcessHandle): Promise<void> {
  part.send('SIGTERM')
  await waitForExit(part, POLITE_END_MS)
  part.send('SIGKILL')
  await waitForExit(part, FORCED_END_MS)
}

/** Ends the commands that an agent is running, and gives their processes time to clean up. Pauses the agent and the
 * sandbox programs until the processes have exited. Otherwise, as soon as the shell of a command exits, its sandbox (or
 * Codex, if there is no sandbox) would kill the other processes of the command. */
export async function endCommands(
  { sandboxed, sandboxRunners, others }: Commands,
  agent: ProcessHandle,
): Promise<void> {
  if ([sandboxed, sandboxRunners, others].every(({ length }) => length === 0)) return
  for (const paused of [agent, ...sandboxRunners]) paused.send('SIGSTOP')
  await Promise.all(sandboxed.map(endGracefully))
  for (const runner of sandboxRunners) runner.send('SIGKILL')
  await Promise.all(others.map(endGracefully))
  agent.send('SIGCONT')
}

async function waitForExit(part: ProcessHandle, limitMs: number): Promise<void> {
  const limit = Date.now() + limitMs
  for (let pause = 15; !part.isGone() && Date.now() < limit; pause = Math.min(pause * 2, 100))
    await new Promise((done) => setTimeout(done, pause))
}

/** Returns the process tree of a program on macOS and Linux. If `isSingle` is true, the tree contains only the
 * program itself, not its process group. */
export const groupTree = (pid: number, isSingle: boolean): ProcessTree => ({
  program: handleOf(isSingle ? pid : -pid),
  findCommands: () => findCommands(pid),
})

/** Returns functions that check and signal a process, or a whole process group if the ID is negative. */
function handleOf(id: number): ProcessHandle {
  // After the process has exited, the system may give its ID to another process. So no signal may be sent from then
  // on.
  let gone = false
  const isGone = () => {
    gone ||= !signalTo(id, 0) || hasOnlyZombies(id)
    return gone
  }
  return {
    isGone,
    send(signal) {
      if (!isGone()) signalTo(id, signal)
    },
  }
}

function signalTo(id: number, signal: NodeJS.Signals | 0): boolean {
  try {
    process.kill(id, signal)
    return true
  } catch {
    return false
  }
}

/** True if all processes have exited and only remain in the system's list (as zombies), because their parent has not
 * read their exit codes yet. In a container, that can take seconds. */
function hasOnlyZombies(id: number): boolean {
  if (process.platform !== 'linux') return false
  const processes = id > 0 ? [String(id)] : readdirSync('/proc').filter((name) => /^\d+$/.test(name))
  return !processes.some((name) => {
    try {
      // The file contains the program's name in brackets, which may include any characters. State, parent and group
      // come after it.
      const [state, , group] = readFileSync(`/proc/${name}/stat`, 'latin1').split(') ').at(-1)!.split(' ')
      return (id > 0 || Number(group) === -id) && state !== 'Z' && state !== 'X'
    } catch {
      return false
    }
  })
}

/** Finds the processes of the commands that an agent is running. An agent starts each command in a new process session
 * (`setsid`). A session can have several process groups: `timeout`, for example, creates one. A process that has left
 * the session, such as an editor with a window, is independent and must keep running. Processes in the agent's own
 * session belong to the agent. */
async function findCommands(agent: number): Promise<Commands | undefined> {
  const list = promisify(execFile)('ps', ['-axo', 'pid=,ppid=,pgid=,stat='])
  const { stdout } = await list.catch(() => ({ stdout: '' }))
  const all = [...stdout.matchAll(/^ *(\d+) +(\d+) +(\d+) +(\S+)/gm)].map(
    ([, pid, parent, group, state = '']) => ({
      pid: Number(pid),
      parent: Number(parent),
      group: Number(group),
      leadsSession: state.includes('s'),
      isZombie: state.startsWith('Z'),
    }),
  )
  if (!all.some(({ pid, isZombie }) => pid === agent && !isZombie)) return undefined
  const sandboxed: number[] = []
  const sandboxRunners: number[] = []
  const groups = new Set<number>()
  const addDescendants = (parentPid: number, kind: 'agent' | 'command' | 'sandbox') => {
    for (const { pid, parent, group, leadsSession } of all) {
      if (parent !== parentPid) continue
      if (group === agent) addDescendants(pid, 'agent')
      else if (kind !== 'sandbox' && leadsSession !== (kind === 'agent')) continue
      else if (isSandboxProgram(pid)) {
        sandboxRunners.push(pid)
        addDescendants(pid, 'sandbox')
      } else if (kind === 'sandbox') {
        sandboxed.push(pid)
        addDescendants(pid, 'sandbox')
      } else {
        groups.add(group)
        addDescendants(pid, 'command')
      }
    }
  }
  addDescendants(agent, 'agent')
  return {
    sandboxed: sandboxed.map(handleOf),
    sandboxRunners: sandboxRunners.map(handleOf),
    others: [...groups].map((group) => handleOf(-group)),
  }
}

/** True if Codex uses a process to run a command in a sandbox on Linux. Checks the command line, because `ps` shows
 * some of these programs under other names. */
const isSandboxProgram = (pid: number): boolean =>
  /^(?:[^\0]*\/)?(?:bwrap|codex-linux-sandbox)\0/.test(readProcess(pid, 'cmdline'))

/** Environment variable that an agent and all its commands have. It identifies them even after their parent processes
 * have exited. */
export const agentMarkVariable = 'QUILLMERE_AGENT_PROCESS'

/** Kills sandboxes that an agent has left behind, and returns whether there were any. An agent leaves a sandbox
 * behind if it exits while the sandbox is starting. The sandbox would run its command for ever. */
export function killOrphanedSandboxes(mark: string): boolean {
  if (process.platform !== 'linux') return false
  const lost = readdirSync('/proc').filter(
    (name) =>
      /^\d+$/.test(name) &&
      readProcess(name, 'cmdline').includes('codex-linux-sandbox\0') &&
      readProcess(name, 'environ').includes(`${agentMarkVariable}=${mark}\0`),
  )
  for (const pid of lost) signalTo(Number(pid), 'SIGKILL')
  return lost.length > 0
}

function readProcess(pid: number | string, file: 'cmdline' | 'environ'): string {
  try {
    return readFileSync(`/proc/${pid}/${file}`, 'latin1')
  } catch {
    return ''
  }
}
