import type { LogLevel } from '@quillmere/domain/shell-records'
import { getBridge } from './bridge.ts'

export type { LogLevel }
export type LogDetails = Record<string, unknown>

/** Sends an entry to the main process's daily log. Does not wait for the result and never throws. */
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
