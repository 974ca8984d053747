import type { GitJob, Job, SetupJob } from '@quillmere/domain/jobs'
import { taskOperationActions } from '@quillmere/domain/task-operation'
import { createEffect, createMemo, createRoot, createSignal, on, onCleanup } from 'solid-js'
import { getBridge } from './bridge.ts'
import { logRendererEvent, messageOf } from './log.ts'

const [jobs, setJobs] = createSignal<readonly Job[]>([])

/** All running jobs of the main process, whichever page started them, and finished jobs that no page has
 * acknowledged. */
export { jobs }

/** Returns the jobs of a task or chat. */
export const jobsOf = (taskId: string): Job[] => jobs().filter((job) => job.taskId === taskId)

/** Returns the Git job that is running for a task. */
export const gitJobOf = (taskId: string): GitJob | undefined =>
  jobsOf(taskId).find((job): job is GitJob => job.kind === 'git' && !job.result)

/** Returns the running Git job that a card of the conversation shows. */
export const gitJobOfCard = (operationId: string): GitJob | undefined =>
  jobs().find((job): job is GitJob => job.id === operationId && !job.result)

/** Returns the set-up that is running for a task. */
export const setupJobOf = (taskId: string): SetupJob | undefined =>
  jobsOf(taskId).find((job): job is SetupJob => job.kind === 'setup' && !job.result)

/** Returns the Git job or set-up that is changing a task's worktree. Prompts of the task have to wait for it. */
export const worktreeJobOf = (taskId: string): Job | undefined => jobsOf(taskId).find(changesWorktree)

const changesWorktree = (job: Job): boolean =>
  !job.result &&
  (job.kind === 'setup' ||
    (job.kind === 'git' && taskOperationActions[job.operation?.action ?? 'commit'].changesTree))

/** Calls `tell` for each task whose worktree has become free for its agent. */
export function onWorktreeFree(tell: (taskId: string) => void): void {
  const busy = createMemo(() =>
    jobs()
      .filter(changesWorktree)
      .map(({ taskId }) => taskId),
  )
  createEffect(
    on(busy, (now, before = []) => {
      for (const taskId of before) if (!now.includes(taskId)) tell(taskId)
    }),
  )
}

/** Passes each finished job of one kind to `keep`, once, and acknowledges the job when its result has been stored.
 * `keep` resolves to `false` if the result is of no use to this user. Such a job stays unacknowledged, like one that
 * ends too late for this page. */
export function onJobEnd<Kind extends Job['kind']>(
  kind: Kind,
  keep: (job: Extract<Job, { kind: Kind }>) => Promise<boolean>,
): void {
  const known = new Set<string>()
  let isOver = false
  onCleanup(() => {
    isOver = true
  })
  createEffect(() => {
    for (const job of jobs()) {
      if (job.kind !== kind || !job.result || known.has(job.id)) continue
      known.add(job.id)
      keep(job as Extract<Job, { kind: Kind }>).then(
        (isKept) => isKept && !isOver && acknowledgeJob(job.id),
        // The next page gets the job again.
        (error) => logRendererEvent('error', 'work', 'result_not_kept', { kind, message: messageOf(error) }),
      )
    }
  })
}

/** Reads the jobs once. After that, the main process reports every change. */
export async function followJobs(): Promise<void> {
  const work = getBridge()?.work
  if (!work) return
  work.onChange(setJobs)
  setJobs(await work.list())
}

/** Shows a requested job at once. The main process reports it a moment later. */
export const showJob = (job: Job): void => void setJobs((jobs) => [...jobs, job])

/** Removes a job that the main process has rejected. Returns `false` if the job has started all the same. */
export function hideJob(id: string): boolean {
  const isWaiting = (job: Job) => job.id === id && !job.result
  const isShown = jobs().some(isWaiting)
  if (isShown) setJobs((jobs) => jobs.filter((job) => !isWaiting(job)))
  return isShown
}

/** Tells the main process that the job's result has been stored, so that it deletes the job. */
export const acknowledgeJob = (id: string): void => {
  getBridge()
    ?.work.take(id)
    .catch(() => {})
}

/** Resolves to the job once it has a result, or to `undefined` if it was deleted without one. */
export const jobEnd = (id: string): Promise<Job | undefined> =>
  new Promise((settle) =>
    createRoot((stop) =>
      createEffect(() => {
        const job = jobs().find((job) => job.id === id)
        if (job && !job.result) return
        settle(job)
        queueMicrotask(stop)
      }),
    ),
  )

/** Returns an id that changes with each start of the application, which exits with its window. If work started by an
 * earlier page has the same id, the main process still knows how it ended. */
export function windowId(): string {
  const id = globalThis.sessionStorage?.getItem(WINDOW_KEY) ?? crypto.randomUUID()
  globalThis.sessionStorage?.setItem(WINDOW_KEY, id)
  return id
}
const WINDOW_KEY = 'quillmere.window'

/** Deletes the window's id when the session ends. When the next user signs out, all agents are ended, including those
 * that still run for this user. */
export const leaveWindow = (): void => globalThis.sessionStorage?.removeItem(WINDOW_KEY)
