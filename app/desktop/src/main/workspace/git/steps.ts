import { AsyncLocalStorage } from 'node:async_hooks'
import { type GitFailure, readGitFailure } from '@quillmere/domain/git-failure'
import { withoutUrlCredentials } from '@quillmere/domain/secrets'
import { cutText, wellFormed } from '@quillmere/domain/text'
import type { GitOperationResult, SetupStep, WorkspacePhase } from '@quillmere/domain/workspace-records'
import { logMainEvent } from '../../shell/log.ts'
import { namePrivacySetting } from '../mac-privacy.ts'
import { type FollowOptions, throwIfAborted } from '../process.ts'

/** What one piece of long work needs wherever it is. Nobody hands it on: whatever runs inside finds it. */
interface JobContext {
  steps: SetupStep[]
  /** Hears of each step, also of those of the work inside. */
  onStep?: (step: SetupStep) => void
  /** Tells that nobody wants more of it. Only commands that are marked by `stoppable` end then: what moves files comes to
   * its end, and what cleans up has to run. */
  signal?: AbortSignal
  /** Hears whether a stop would take effect now. */
  onStoppable?: (isStoppable: boolean) => void
  /** Names the operation and what it works on in every logged step. */
  details?: StepDetails
}

interface StepDetails {
  operation: string
  [detail: string]: unknown
}

const jobContext = new AsyncLocalStorage<JobContext>()

/** Runs work that is heard or can be stopped. */
export const inJobContext = <T>(
  context: Pick<JobContext, 'onStep' | 'signal' | 'onStoppable'>,
  work: () => T,
): T => jobContext.run({ steps: [], ...context }, work)

export const stopSignal = (): AbortSignal | undefined => jobContext.getStore()?.signal

/** Marks a command that ends when its work is stopped. Cut off at any moment, it must leave branch and files whole. */
export const stoppable = <Options extends FollowOptions>(options?: Options) => ({
  signal: stopSignal(),
  ...options,
})

/** Waits for something that a stop ends. */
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

/** From here on each step is logged with what it works on. */
export function logSteps(details: StepDetails): void {
  const context = jobContext.getStore()
  if (context) context.details = details
}

export const pushStep = (level: SetupStep['level'], message: string, status: WorkspacePhase): void =>
  addStep(jobContext.getStore(), level, message, status)

/** For Git's progress lines: each becomes a step. They may come in on a connection that somebody else has opened. */
export function progressSteps(status: WorkspacePhase): (line: string) => void {
  const context = jobContext.getStore()
  // A local clone says "done." before it has checked out a single file.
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

/** Git tells each percentage of what it does. Only the last one is kept. */
export function isSameProgress(last: { message: string } | undefined, next: { message: string }): boolean {
  const [, kind] = /^(.+: +)\d+% /.exec(next.message) ?? []
  return kind !== undefined && last?.message.startsWith(kind.trimEnd()) === true
}

const MAX_START_LENGTH = 2000
const MAX_END_LENGTH = 18_000

/** Hooks print whatever their tools do, and steps and failures are stored with the conversation. The command stands first
 * and the reason mostly last. */
const limited = (text: string): string =>
  text.length > MAX_START_LENGTH + MAX_END_LENGTH
    ? `${cutText(text, MAX_START_LENGTH)}\n...\n${wellFormed(text.slice(-MAX_END_LENGTH))}`
    : text

/** What Git has said of a failure. */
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
  /** What the failed answer holds besides `ok`, `steps` and `error`. */
  answer?: Omit<Partial<Result>, keyof StepsResult>
}

/** Runs one long operation: it collects its steps, and whatever it raises becomes the last step and an answer with `ok`
 * false. */
export function withSteps<Result extends StepsResult>(
  options: {
    /** The message of a failure that has none. */
    fallback: string
    /** For a failure that is told in other words or answers more. */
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
      // Git tells its reason among its progress first.
      const reason = failure.message.split(/[\r\n]+/).map((line) => line.trim())
      while (steps.at(-1)?.level === 'info' && reason.includes(steps.at(-1)!.message)) steps.pop()
      pushStep(failure.level ?? 'error', failure.message, failure.status ?? 'broken')
      const { isUnsure, backupRef } = (error ?? {}) as Pick<GitOperationResult, 'isUnsure' | 'backupRef'>
      const answer = { ...failure.answer, ...(isUnsure && { isUnsure }), ...(backupRef && { backupRef }) }
      return { ok: false, ...answer, steps, error: steps.at(-1)!.message } as Result
    }
  })
}
