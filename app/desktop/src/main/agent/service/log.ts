import type { LogLevel } from '@quillmere/domain/shell-records'
import { logMainEvent } from '../../shell/log.ts'
import { redactSecret } from './redaction.ts'

/** A log line without the secrets that the agents' users signed in with. */
export const redactingLog =
  (scope: string) =>
  (level: LogLevel, event: string, details: object): void => {
    const safe = Object.entries(details).map(([name, value]) => [
      name,
      typeof value === 'string' ? redactSecret(value) : value,
    ])
    logMainEvent(level, scope, event, Object.fromEntries(safe))
  }

export const logAgentEvent = redactingLog('codex.bridge')
