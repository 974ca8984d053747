import type { LogLevel } from '@quillmere/domain/shell-records'
import { logMainEvent, safeLogSummary } from '../../shell/log.ts'

export const logAgentEvent = (level: LogLevel, event: string, details: object): void =>
  logMainEvent(level, 'codex.bridge', event, details)

/** Returns a value from an agent as text that is short enough for a progress message. */
export const summarizeUnknown = (value: unknown): string => (value ? safeLogSummary(value, 500) : '')
