import type { LogLevel } from '@quillmere/domain/shell-records'
import { logMainEvent } from '../shell/log.ts'

interface LoggedRequest<Input, Result> {
  /** Names the two log lines: "<event>_requested" and "<event>_finished". */
  event: string
  /** Of the request's line: "debug" for what the page asks often, "warn" for what discards work. */
  level?: 'debug' | 'info' | 'warn'
  /** Of the finish line of a good answer. */
  finishLevel?: LogLevel
  requestDetails(input: Input): object
  finishDetails(result: Result, input: Input): object
  work(input: Input): Promise<Result>
}

/** Answers a request of the page by one work function, between two log lines. What the work raises fails the
 * request. */
export function loggedRequest<Input, Result extends object>(row: LoggedRequest<Input, Result>) {
  const { event, level = 'info' } = row
  return async (_caller: unknown, input: Input): Promise<Result> => {
    logMainEvent(level, 'workspace.ipc', `${event}_requested`, row.requestDetails(input))
    const result = await row.work(input)
    const failed = 'ok' in result && !result.ok
    const finishLevel = failed
      ? level === 'debug'
        ? 'warn'
        : 'error'
      : (row.finishLevel ?? (level === 'debug' ? 'debug' : 'info'))
    logMainEvent(finishLevel, 'workspace.ipc', `${event}_finished`, row.finishDetails(result, input))
    return result
  }
}
