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
  /** What runs in a sandbox. */
  shutIn: Endable[]
  /** All others, and those who keep a sandbox. */
  open: Endable[]
}
export const noCommands: Commands = { shutIn: [], open: [] }

export async function endPolitely(part: Endable): Promise<void> {
  part.send('SIGTERM')
  await waitUntilGone(part, POLITE_END_MS)
  part.send('SIGKILL')
  await waitUntilGone(part, FORCED_END_MS)
}

/** A sandbox ends by force as soon as the shell in it has gone, while what that has started still cleans up. So it is held
 * until everything in it has ended. */
export async function endCommands({ shutIn, open }: Commands): Promise<void> {
  const isHeld = shutIn.length > 0
  if (isHeld) for (const one of open) one.send('SIGSTOP')
  await Promise.all(shutIn.map(endPolitely))
  const ended = open.map(endPolitely)
  if (isHeld) for (const one of open) one.send('SIGCONT')
  await Promise.all(ended)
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
    gone ||= !signalTo(id, 0) || onlyDeadLeft(Math.abs(id))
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

/** Ended processes still count as a group until somebody has asked for their exit codes. In a container that can take
 * seconds. */
function onlyDeadLeft(group: number): boolean {
  if (process.platform !== 'linux') return false
  return !readdirSync('/proc').some((name) => {
    if (!/^\d+$/.test(name)) return false
    try {
      // The program's name, in brackets, may hold anything; state, parent and group follow it.
      const [state, , itsGroup] = readFileSync(`/proc/${name}/stat`, 'latin1').split(') ').at(-1)!.split(' ')
      return Number(itsGroup) === group && state !== 'Z' && state !== 'X'
    } catch {
      return false
    }
  })
}

/** An agent starts each command as a session of its own, in which programs such as `timeout` make further groups. What
 * leaves that session, such as an editor's window, stands by itself, unless it is shut in. What stays in the agent's own
 * session works for the agent. */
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
  const shutIn = new Set<number>()
  const open = new Set<number>()
  const addBelow = (above: number, place: 'agent' | 'command' | 'sandbox') => {
    for (const { pid, parent, group, leadsSession } of all) {
      if (parent !== above) continue
      if (group === agent) addBelow(pid, 'agent')
      else if (place === 'sandbox' || (place === 'command' && leadsSession && isSandbox(pid))) {
        shutIn.add(group)
        addBelow(pid, 'sandbox')
      } else if (leadsSession === (place === 'agent')) {
        open.add(group)
        addBelow(pid, 'command')
      }
    }
  }
  addBelow(agent, 'agent')
  const receivers = (groups: Set<number>) => [...groups].map((group) => receiver(-group))
  return { shutIn: receivers(shutIn), open: receivers(open) }
}

/** The program that Codex shuts its commands in with on Linux. The system lists the one that comes along under another
 * name. */
function isSandbox(pid: number): boolean {
  try {
    return /^(.*\/)?bwrap\0/.test(readFileSync(`/proc/${pid}/cmdline`, 'latin1'))
  } catch {
    return false
  }
}
