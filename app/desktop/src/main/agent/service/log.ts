import type { LogLevel } from '@quillmere/domain/shell-records'
import { logMainEvent, safeLogSummary } from '../../shell/log.ts'

export const logAgentEvent = (level: LogLevel, event: string, details: object): void =>
  logMainEvent(level, 'codex.bridge', event, details)

/** What an agent sent, short enough for a progress line. */
export const summarizeUnknown = (value: unknown): string => (value ? safeLogSummary(value, 500) : '')
