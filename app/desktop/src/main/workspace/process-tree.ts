// What ends with a program: on macOS and Linux process groups, on Windows what `windows-tree.ts` finds.
import { execFile } from 'node:child_process'
import { readdirSync, readFileSync } from 'node:fs'
import { promisify } from 'node:util'

/** How long anything may take to end by itself before it is ended by force. */
export const POLITE_END_MS = 3000
const FORCED_END_MS = 1000

interface Endable {
  isGone(): boolean
  send(signal: NodeJS.Signals): void
}

export interface ProcessTree {
  program: Endable
  /** The commands that an agent runs now, or nothing when it has ended itself. On Windows they belong to the program. */
  findCommands(): Promise<Commands | undefined>
}

interface Commands {
  /** What runs in sandboxes. */
  shutIn: Endable[]
  /** The programs that shut it in. */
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

/** A sandbox ends by force as soon as the shell in it has gone, and so does Codex with what is left of any other command,
 * while what the shell has started still cleans up. So both are held until then. */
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

/** The tree of a program that leads a process group. */
export const groupTree = (pid: number, isAlone: boolean): ProcessTree => ({
  program: receiver(isAlone ? pid : -pid),
  findCommands: () => findCommands(pid),
})

/** A process, or the group behind a negative number. */
function receiver(id: number): Endable {
  // A number is given out again once its whole group has gone, so nothing may be sent after that.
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

/** Ended processes still count until somebody has asked for their exit codes. In a container that can take seconds. */
function onlyDeadLeft(id: number): boolean {
  if (process.platform !== 'linux') return false
  const processes = id > 0 ? [String(id)] : readdirSync('/proc').filter((name) => /^\d+$/.test(name))
  return !processes.some((name) => {
    try {
      // The program's name, in brackets, may hold anything; state, parent and group follow it.
      const [state, , group] = readFileSync(`/proc/${name}/stat`, 'latin1').split(') ').at(-1)!.split(' ')
      return (id > 0 || Number(group) === -id) && state !== 'Z' && state !== 'X'
    } catch {
      return false
    }
  })
}

/** An agent starts each command as a session of its own, in which programs such as `timeout` make further groups. What
 * leaves that session, such as an editor's window, stands by itself. What stays in the agent's own session works for the
 * agent. */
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

/** Whether a program is one of those by which Codex shuts a command in on Linux. The system lists some under other names. */
const keepsSandbox = (pid: number): boolean =>
  /^(?:[^\0]*\/)?(?:bwrap|codex-linux-sandbox)\0/.test(readProcess(pid, 'cmdline'))

/** The variable by which an agent and its commands are known when nobody knows their parents any more. */
export const agentMark = 'QUILLMERE_AGENT_PROCESS'

/** A sandbox that is starting while its agent ends can stay behind, and then run its command for ever. Answers whether
 * there was one. */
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
