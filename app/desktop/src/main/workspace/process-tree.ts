// Ends a program with the processes it started: by process group on macOS and Linux, by `windows-tree.ts` on Windows.
import { execFile } from 'node:child_process'
import { readdirSync, readFileSync } from 'node:fs'
import { promisify } from 'node:util'

/** Time for a process to exit by itself before it is killed. */
export const POLITE_END_MS = 3000
const FORCED_END_MS = 1000

interface Endable {
  isGone(): boolean
  send(signal: NodeJS.Signals): void
}

export interface ProcessTree {
  program: Endable
  /** Resolves to the commands that an agent is running, or to `undefined` if the agent has exited. On Windows they are
   * part of `program`. */
  findCommands(): Promise<Commands | undefined>
}

interface Commands {
  /** Processes inside sandboxes. */
  shutIn: Endable[]
  /** Programs that run the sandboxes. */
  keepers: Endable[]
  others: Endable[]
}
export const noCommands: Commands = { shutIn: [], keepers: [], others: [] }

export async function endPolitely(part: Endable): Promise<void> {
  part.send('SIGTERM')
  await waitUntilGone(part, POLITE_END_MS)
  part.send('SIGKILL')
  await waitUntilGone(part, FORCED_END_MS)
}

/** Ends the commands of an agent. When the shell of a command exits, its sandbox kills the remaining processes, which
 * may still be cleaning up. Codex does the same for a command without a sandbox. The sandbox programs and the agent are
 * therefore paused until these processes have exited. */
export async function endCommands({ shutIn, keepers, others }: Commands, agent: Endable): Promise<void> {
  if ([shutIn, keepers, others].every(({ length }) => length === 0)) return
  for (const holder of [agent, ...keepers]) holder.send('SIGSTOP')
  await Promise.all(shutIn.map(endPolitely))
  for (const keeper of keepers) keeper.send('SIGKILL')
  await Promise.all(others.map(endPolitely))
  agent.send('SIGCONT')
}

async function waitUntilGone(part: Endable, limitMs: number): Promise<void> {
  const limit = Date.now() + limitMs
  for (let pause = 15; !part.isGone() && Date.now() < limit; pause = Math.min(pause * 2, 100))
    await new Promise((done) => setTimeout(done, pause))
}

/** Returns the process tree of a program that leads a process group. */
export const groupTree = (pid: number, isAlone: boolean): ProcessTree => ({
  program: receiver(isAlone ? pid : -pid),
  findCommands: () => findCommands(pid),
})

/** Wraps a process, or the process group for a negative id. */
function receiver(id: number): Endable {
  // The system reuses an id once its whole group has exited, so no signal may be sent after that.
  let gone = false
  const isGone = () => {
    gone ||= !signalTo(id, 0) || onlyDeadLeft(id)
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

/** True if all processes have exited but still exist, because their parent has not read their exit codes yet. In a
 * container that can take seconds. */
function onlyDeadLeft(id: number): boolean {
  if (process.platform !== 'linux') return false
  const processes = id > 0 ? [String(id)] : readdirSync('/proc').filter((name) => /^\d+$/.test(name))
  return !processes.some((name) => {
    try {
      // The program's name, in brackets, may contain any characters. State, parent and group follow it.
      const [state, , group] = readFileSync(`/proc/${name}/stat`, 'latin1').split(') ').at(-1)!.split(' ')
      return (id > 0 || Number(group) === -id) && state !== 'Z' && state !== 'X'
    } catch {
      return false
    }
  })
}

/** Finds the commands of an agent. An agent starts each command in its own session, where programs such as `timeout`
 * create more process groups. A process that leaves that session, such as an editor's window, is independent. Processes
 * that stay in the agent's session are part of the agent. */
async function findCommands(agent: number): Promise<Commands | undefined> {
  const list = promisify(execFile)('ps', ['-axo', 'pid=,ppid=,pgid=,stat='])
  const { stdout } = await list.catch(() => ({ stdout: '' }))
  const all = [...stdout.matchAll(/^ *(\d+) +(\d+) +(\d+) +(\S+)/gm)].map(
    ([, pid, parent, group, state = '']) => ({
      pid: Number(pid),
      parent: Number(parent),
      group: Number(group),
      leadsSession: state.includes('s'),
      isDead: state.startsWith('Z'),
    }),
  )
  if (!all.some(({ pid, isDead }) => pid === agent && !isDead)) return undefined
  const shutIn: number[] = []
  const keepers: number[] = []
  const groups = new Set<number>()
  const addBelow = (above: number, kind: 'agent' | 'command' | 'sandbox') => {
    for (const { pid, parent, group, leadsSession } of all) {
      if (parent !== above) continue
      if (group === agent) addBelow(pid, 'agent')
      else if (kind !== 'sandbox' && leadsSession !== (kind === 'agent')) continue
      else if (keepsSandbox(pid)) {
        keepers.push(pid)
        addBelow(pid, 'sandbox')
      } else if (kind === 'sandbox') {
        shutIn.push(pid)
        addBelow(pid, 'sandbox')
      } else {
        groups.add(group)
        addBelow(pid, 'command')
      }
    }
  }
  addBelow(agent, 'agent')
  return {
    shutIn: shutIn.map(receiver),
    keepers: keepers.map(receiver),
    others: [...groups].map((group) => receiver(-group)),
  }
}

/** True if Codex uses the program to run a command in a sandbox on Linux. Checks the command line, since the system
 * lists some of these programs under other names. */
const keepsSandbox = (pid: number): boolean =>
  /^(?:[^\0]*\/)?(?:bwrap|codex-linux-sandbox)\0/.test(readProcess(pid, 'cmdline'))

/** Environment variable that identifies an agent and its commands after their parent processes have exited. */
export const agentMark = 'QUILLMERE_AGENT_PROCESS'

/** Kills the orphaned sandboxes of an agent and returns whether there were any. A sandbox that is starting while its
 * agent exits can be left behind and run its command forever. */
export function killLostSandboxes(mark: string): boolean {
  if (process.platform !== 'linux') return false
  const lost = readdirSync('/proc').filter(
    (name) =>
      /^\d+$/.test(name) &&
      readProcess(name, 'cmdline').includes('codex-linux-sandbox\0') &&
      readProcess(name, 'environ').includes(`${agentMark}=${mark}\0`),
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
