import type { LogLevel } from '@quillmere/domain/shell-records'
import { getBridge } from './bridge.ts'

export type { LogLevel }
export type LogDetails = Record<string, unknown>

/** Hands a record to the main process's daily log. Nobody waits for it, and it fails nobody. */
export function logRendererEvent(
  level: LogLevel,
  scope: string,
  event: string,
  details: LogDetails = {},
): void {
  getBridge()
    ?.log.event({ level, scope, event, details })
    .catch(() => {})
}

export const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error))
