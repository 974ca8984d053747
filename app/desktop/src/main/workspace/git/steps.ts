import { AsyncLocalStorage } from 'node:async_hooks'
import { withoutUrlCredentials } from '@quillmere/domain/secrets'
import type { SetupStep, WorkspacePhase } from '@quillmere/domain/workspace-records'
import { logMainEvent } from '../../shell/log.ts'

/** Names the operation and what it works on in every logged step. */
export interface StepLogContext {
  operation: string
  [detail: string]: unknown
}

/** Both are keyed by the operation's list of steps and end with it. */
export const setupLogContexts = new WeakMap<SetupStep[], StepLogContext>()
const setupProgressCallbacks = new WeakMap<SetupStep[], (step: SetupStep) => void>()

export function pushStep(
  steps: SetupStep[],
  level: SetupStep['level'],
  message: string,
  status: WorkspacePhase,
): void {
  const step = { level, message: withoutUrlCredentials(message), status, at: new Date().toISOString() }
  steps.push(step)
  const context = setupLogContexts.get(steps)
  if (context)
    logMainEvent(level === 'error' ? 'error' : 'info', 'workspace.git', 'step', {
      ...context,
      level,
      status,
      message: step.message,
      stepIndex: steps.length,
    })
  setupProgressCallbacks.get(steps)?.(step)
  stepListener.getStore()?.(step)
}

/** Hears the steps of everything that runs inside. */
export const stepListener = new AsyncLocalStorage<(step: SetupStep) => void>()

/** For Git's progress lines: each becomes a step. */
export const progressSteps = (steps: SetupStep[], status: WorkspacePhase) => (line: string) =>
  pushStep(steps, 'info', line, status)

export const failureText = (error: unknown, fallback: string): string =>
  withoutUrlCredentials((error instanceof Error && error.message) || fallback)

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

/** Runs one long operation: it records its steps, and whatever it raises becomes the last step and an answer with
 * `ok` false. The work may name what it works on in `setupLogContexts`. */
export async function withSteps<Result extends StepsResult>(
  options: {
    /** The message of a failure that has none. */
    fallback: string
    onProgress?: (step: SetupStep) => void
    /** For a failure that is told in other words or answers more. */
    describe?: (error: unknown, message: string) => Failure<Result> | Promise<Failure<Result>>
  },
  work: (steps: SetupStep[]) => Promise<Omit<Result, keyof StepsResult>>,
): Promise<Result> {
  const steps: SetupStep[] = []
  if (options.onProgress) setupProgressCallbacks.set(steps, options.onProgress)
  try {
    return { ok: true, ...(await work(steps)), steps } as Result
  } catch (error) {
    const text = failureText(error, options.fallback)
    const failure = (await options.describe?.(error, text)) ?? { message: text }
    pushStep(steps, failure.level ?? 'error', failure.message, failure.status ?? 'broken')
    return { ok: false, ...failure.answer, steps, error: steps.at(-1)!.message } as Result
  } finally {
    setupProgressCallbacks.delete(steps)
    setupLogContexts.delete(steps)
  }
}
