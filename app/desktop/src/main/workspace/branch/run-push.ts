import { setTimeout as pause } from 'node:timers/promises'
import { runGitInOrder } from '../git/query.ts'
import { gitAt, gitQuery } from '../git/run.ts'
import { stoppable } from '../git/steps.ts'
import type { LocatedPath } from '../location.ts'
import { isAbortError } from '../process.ts'
import { isUnreachable } from '../ssh.ts'

/** The computer has slept if a timer with the interval `tickMs` fires more than `sleepMs` late. */
export const sleepWatch = { tickMs: 10_000, sleepMs: 10_000 }

const ASK_TIMEOUT_MS = 30_000

interface Push {
  from: string
  branch: string
  /** Full ID of the commit to push. */
  commit: string
}

/** Runs a push, and returns its output. The push is complete as soon as the branch of origin has the commit. After the
 * computer has slept or changed networks, Git would wait for minutes for a lost response, and then fail. */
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
    // Do not contact a host that no longer responds.
    if (isStopped || isUnreachable(error) || !(arrived.signal.aborted || (await isThere()))) throw error
  } finally {
    ended.abort()
  }
  // Update the local ref and settings as Git does after a successful push. If this fails, the next push corrects it.
  const commands = [['update-ref', `refs/remotes/origin/${branch}`, commit]]
  if (args.includes('--set-upstream'))
    for (const [name, value] of Object.entries({ remote: 'origin', merge: `refs/heads/${branch}` }))
      commands.push(['config', `branch.${from}.${name}`, value])
  await runGitInOrder(worktree, commands).catch(() => {})
  return ''
}

/** Waits until the computer has slept, then repeats a check until it succeeds. A push is never cancelled because it is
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

/** Returns the URL for a pull request from the output of a push, if the host has printed one. */
export const pullRequestUrl = (printed: string): string | undefined =>
  /^remote: .*(?:pull|merge) request.*\n(?:remote:\s*\n)?remote:\s+(https?:\/\/\S+)\s*$/im.exec(printed)?.[1]
