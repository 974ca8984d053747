import { setTimeout as pause } from 'node:timers/promises'
import { runGitInOrder } from '../git/query.ts'
import { gitAt, gitQuery } from '../git/run.ts'
import { stoppable } from '../git/steps.ts'
import type { LocatedPath } from '../location.ts'
import { isAbortError } from '../process.ts'
import { isUnreachable } from '../ssh.ts'

/** A tick that comes this much later than asked for tells that the computer slept. */
export const sleepWatch = { tickMs: 10_000, sleepMs: 10_000 }

const ASK_TIMEOUT_MS = 30_000

interface Push {
  from: string
  branch: string
  /** The full id of what is pushed. */
  commit: string
}

/** Runs a push, and returns what it printed. It is done as soon as the branch of origin is there: after the computer slept, or
 * in another network, Git waits minutes for a response that was lost, and then fails. */
export async function runPush(
  worktree: LocatedPath,
  args: string[],
  { from, branch, commit }: Push,
): Promise<string> {
  const ended = new AbortController()
  const arrived = new AbortController()
  const isThere = async () => {
    const signal = AbortSignal.any([ended.signal, AbortSignal.timeout(ASK_TIMEOUT_MS)])
    const question = ['ls-remote', 'origin', `refs/heads/${branch}`]
    const answer = await gitQuery(worktree, question, { signal }).catch(() => undefined)
    return commit !== '' && answer?.stdout.startsWith(commit) === true
  }
  void whenSlept(ended.signal, isThere).then((hasArrived) => hasArrived && arrived.abort())
  try {
    return (await gitAt(worktree, args, stoppable({ until: arrived.signal }))).stderr
  } catch (error) {
    const isStopped = isAbortError(error) && !arrived.signal.aborted
    // A host that has gone silent is asked nothing more.
    if (isStopped || isUnreachable(error) || !(arrived.signal.aborted || (await isThere()))) throw error
  } finally {
    ended.abort()
  }
  // As Git does when it hears that the push is through. The next push makes up for what fails here.
  const commands = [['update-ref', `refs/remotes/origin/${branch}`, commit]]
  if (args.includes('--set-upstream'))
    for (const [name, value] of Object.entries({ remote: 'origin', merge: `refs/heads/${branch}` }))
      commands.push(['config', `branch.${from}.${name}`, value])
  await runGitInOrder(worktree, commands).catch(() => {})
  return ''
}

/** Waits until the computer has slept, then repeats a question until the answer is yes. A push is never given up because it is
 * silent: a hook may be running the user's tests. */
async function whenSlept(ended: AbortSignal, ask: () => Promise<boolean>): Promise<boolean> {
  for (let hasSlept = false; ; ) {
    const begun = Date.now()
    await pause(sleepWatch.tickMs, undefined, { signal: ended, ref: false }).catch(() => {})
    if (ended.aborted) return false
    hasSlept ||= Date.now() - begun > sleepWatch.tickMs + sleepWatch.sleepMs
    if (hasSlept && (await ask())) return true
  }
}

/** Reads the address for a pull request, which hosts print after a push. */
export const pullRequestUrl = (printed: string): string | undefined =>
  /^remote: .*(?:pull|merge) request.*\n(?:remote:\s*\n)?remote:\s+(https?:\/\/\S+)\s*$/im.exec(printed)?.[1]
