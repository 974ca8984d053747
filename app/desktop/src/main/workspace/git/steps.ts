import { AsyncLocalStorage } from 'node:async_hooks'
import { type GitFailure, readGitFailure } from '@quillmere/domain/git-failure'
import { withoutUrlCredentials } from '@quillmere/domain/secrets'
import { cutText, wellFormed } from '@quillmere/domain/text'
import type { GitOperationResult, SetupStep, WorkspacePhase } from '@quillmere/domain/workspace-records'
import { logMainEvent } from '../../shell/log.ts'
import { namePrivacySetting } from '../mac-privacy.ts'
import { type FollowOptions, throwIfAborted } from '../process.ts'

/** Context of a long-running job. All functions that run within the job read it from here, so it is no parameter. */
interface JobContext {
  steps: SetupStep[]
  /** Called for each step, including those of nested jobs. */
  onStep?: (step: SetupStep) => void
  /** Aborted when the job is stopped. Ends only commands that are marked by `stoppable`: commands that move files are
   * completed, and cleanup has to run. */
  signal?: AbortSignal
  /** Called when the job becomes stoppable or is no longer so. */
  onStoppable?: (isStoppable: boolean) => void
  /** Operation and its subject, which are added to each logged step. */
  details?: StepDetails
}

interface StepDetails {
  operation: string
  [detail: string]: unknown
}

const jobContext = new AsyncLocalStorage<JobContext>()

/** Runs a job with listeners, or with a signal that can stop it. */
export const inJobContext = <T>(
  context: Pick<JobContext, 'onStep' | 'signal' | 'onStoppable'>,
  work: () => T,
): T => jobContext.run({ steps: [], ...context }, work)

export const stopSignal = (): AbortSignal | undefined => jobContext.getStore()?.signal

/** Marks a command that ends if its job is stopped. Such a command must leave the branch and its files intact, whenever
 * it is killed. */
export const stoppable = <Options extends FollowOptions>(options?: Options) => ({
  signal: stopSignal(),
  ...options,
})

/** Waits for a promise that is rejected if the job is stopped. Meanwhile the job is reported as stoppable. */
export async function whileStoppable<T>(waiting: Promise<T>): Promise<T> {
  const onStoppable = jobContext.getStore()?.onStoppable
  onStoppable?.(true)
  try {
    return await waiting
  } finally {
    onStoppable?.(false)
  }
}

export const throwIfStopped = (): void => throwIfAborted(stopSignal())

/** Logs each further step of the job, with these details. */
export function logSteps(details: StepDetails): void {
  const context = jobContext.getStore()
  if (context) context.details = details
}

export const pushStep = (level: SetupStep['level'], message: string, status: WorkspacePhase): void =>
  addStep(jobContext.getStore(), level, message, status)

/** Returns a listener that adds each progress line of Git as a step. It remembers the current job, since the lines may
 * arrive on a connection that another job has opened. */
export function progressSteps(status: WorkspacePhase): (line: string) => void {
  const context = jobContext.getStore()
  // A local clone prints "done." before it has checked out a single file.
  return (line) => void (line !== 'done.' && addStep(context, 'info', line, status))
}

function addStep(
  context: JobContext | undefined,
  level: SetupStep['level'],
  text: string,
  status: WorkspacePhase,
): void {
  if (!context) return
  const message = limited(withoutUrlCredentials(text))
  const step = { level, message, status, at: new Date().toISOString() }
  if (isSameProgress(context.steps.at(-1), step)) context.steps.pop()
  const stepIndex = context.steps.push(step)
  if (context.details)
    logMainEvent(level === 'error' ? 'error' : 'info', 'workspace.git', 'step', {
      ...context.details,
      level,
      status,
      message,
      stepIndex,
    })
  context.onStep?.(step)
}

/** True if two messages report the same progress with different percentages. Only the last one is kept. */
export function isSameProgress(last: { message: string } | undefined, next: { message: string }): boolean {
  const [, kind] = /^(.+: +)\d+% /.exec(next.message) ?? []
  return kind !== undefined && last?.message.startsWith(kind.trimEnd()) === true
}

const MAX_START_LENGTH = 2000
const MAX_END_LENGTH = 18_000

/** Shortens a long text in the middle. Hooks print whatever their tools do, and steps and errors are stored with the
 * conversation. The command comes first and the reason mostly last. */
const limited = (text: string): string =>
  text.length > MAX_START_LENGTH + MAX_END_LENGTH
    ? `${cutText(text, MAX_START_LENGTH)}\n...\n${wellFormed(text.slice(-MAX_END_LENGTH))}`
    : text

/** Classifies an error by Git's message. */
export const failureOf = (error: unknown): GitFailure =>
  readGitFailure(error instanceof Error ? error.message : '')

export const failureText = (error: unknown, fallback: string): string =>
  limited(namePrivacySetting(withoutUrlCredentials((error instanceof Error && error.message) || fallback)))

interface StepsResult {
  ok: boolean
  steps: SetupStep[]
  error?: string
}

interface Failure<Result> {
  message: string
  level?: SetupStep['level']
  status?: WorkspacePhase
  /** Fields of the failed result besides `ok`, `steps` and `error`. */
  answer?: Omit<Partial<Result>, keyof StepsResult>
}

/** Runs a long operation and collects its steps. An error becomes the last step, and the result has `ok` false. */
export function withSteps<Result extends StepsResult>(
  options: {
    /** Message for an error that has none. */
    fallback: string
    /** Returns another message or further result fields for an error. */
    describe?: (error: unknown, message: string) => Failure<Result> | Promise<Failure<Result>>
  },
  work: () => Promise<Omit<Result, keyof StepsResult>>,
): Promise<Result> {
  const steps: SetupStep[] = []
  return jobContext.run({ ...jobContext.getStore(), steps, details: undefined }, async () => {
    try {
      return { ok: true, ...(await work()), steps } as Result
    } catch (error) {
      const text = failureText(error, options.fallback)
      const failure = (await options.describe?.(error, text)) ?? { message: text }
      // Git has already printed the reason as progress. Remove these steps, so that the reason is not shown twice.
      const reason = failure.message.split(/[\r\n]+/).map((line) => line.trim())
      while (steps.at(-1)?.level === 'info' && reason.includes(steps.at(-1)!.message)) steps.pop()
      pushStep(failure.level ?? 'error', failure.message, failure.status ?? 'broken')
      const { isUnsure, backupRef } = (error ?? {}) as Pick<GitOperationResult, 'isUnsure' | 'backupRef'>
      const answer = { ...failure.answer, ...(isUnsure && { isUnsure }), ...(backupRef && { backupRef }) }
      return { ok: false, ...answer, steps, error: steps.at(-1)!.message } as Result
    }
  })
}
