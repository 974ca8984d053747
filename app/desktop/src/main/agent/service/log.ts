import type { LogLevel } from '@quillmere/domain/shell-records'
import { logMainEvent, safeLogSummary } from '../../shell/log.ts'

export const logAgentEvent = (level: LogLevel, event: string, details: object): void =>
  logMainEvent(level, 'codex.bridge', event, details)

/** Converts any value in an agent's message into a text that is short enough for a progress message. */
export const summarizeUnknown = (value: unknown): string => (value ? safeLogSummary(value, 500) : '')
