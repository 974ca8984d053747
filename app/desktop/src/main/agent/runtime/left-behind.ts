import { run } from '../../workspace/process.ts'
import type { SessionInput } from '../types.ts'

const mark = 'QUILLMERE_AGENT_OF'
let isMarked = false

/** For the environment of an agent, which all that it starts inherits. */
export function markOf({ taskId, usageContext: { workflowId, projectId } }: SessionInput): NodeJS.ProcessEnv {
  isMarked = true
  return { [mark]: [process.pid, taskId, workflowId, projectId].join('/') }
}

/** A server that a command has put into the background with "&" has no parent any more by which it could be found. Ends
 * those that the agents of a task, chat, workflow or project have left so, or all there are. What leads a group of its own
 * is meant to stay, such as an editor's window or a key agent. On Windows the job that holds the agent ends them. */
export async function endLeftBehind(id?: string): Promise<void> {
  if (!isMarked || process.platform === 'win32') return
  const withEnvironment = process.platform === 'darwin' ? '-axEww' : 'axeww'
  const { stdout } = await run('ps', [withEnvironment, '-o', 'pid=,pgid=,args=']).catch(() => ({
    stdout: '',
  }))
  const found = [...stdout.matchAll(/^ *(\d+) +(\d+) (.*)$/gm)]
  const alive = new Set(found.map(([, pid]) => pid))
  const ours = new RegExp(` ${mark}=${process.pid}/(\\S*)`)
  for (const [, pid, group, text = ''] of found) {
    const owners = ours.exec(text)?.[1]?.split(/[/:]/)
    if (!owners || alive.has(group) || (id !== undefined && !owners.includes(id))) continue
    try {
      process.kill(Number(pid), 'SIGKILL')
    } catch {
      // It has ended meanwhile.
    }
  }
}
