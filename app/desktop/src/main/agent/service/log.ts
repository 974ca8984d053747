import type { LogLevel } from '@quillmere/domain/shell-records'
import { logMainEvent } from '../../shell/log.ts'
import { redactSecret } from './redaction.ts'

/** One line about an agent's turn, without the secrets that its user signed in with. */
export function logAgentEvent(level: LogLevel, event: string, details: Record<string, unknown>): void {
  const safe = Object.entries(details).map(([name, value]) => [
    name,
    typeof value === 'string' ? redactSecret(value) : value,
  ])
  logMainEvent(level, 'codex.bridge', event, Object.fromEntries(safe))
}
