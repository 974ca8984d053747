import { fieldsOf, trimmedText } from '../models/usage-fields.ts'

/** A message in the activity log: either an instruction from the main model to the team, or the team's response. */
export interface StrikeTeamActivityEntry {
  id: string
  kind: 'directive' | 'feedback'
  source: string
  target: string
  body: string
  /** The time as it is shown. It can be a time of day without a date. */
  createdAt: string
  createdAtIso?: string
}

export const STRIKE_TEAM_ACTIVITY_LOG_LIMIT = 50

export const normalizeStrikeTeamLocalActivity = (value: unknown): StrikeTeamActivityEntry[] =>
  Array.isArray(value) ? value.flatMap((entry) => readEntry(entry) ?? []) : []

function readEntry(value: unknown): StrikeTeamActivityEntry | undefined {
  const entry = fieldsOf(value)
  const text = (name: string) => trimmedText(entry[name], '')
  const { kind } = entry
  const [id, source, target, body, createdAt] = ['id', 'source', 'target', 'body', 'createdAt'].map(text)
  if (!id || !source || !target || !body || !createdAt) return
  if (kind !== 'directive' && kind !== 'feedback') return
  const createdAtIso = text('createdAtIso')
  return { id, kind, source, target, body, createdAt, ...(createdAtIso && { createdAtIso }) }
}

/** Combines several logs into one, the oldest message first. If the logs contain different versions of a message, the
 * last one is used. */
export function mergeStrikeTeamActivity(...groups: StrikeTeamActivityEntry[][]): StrikeTeamActivityEntry[] {
  const entries = new Map(groups.flat().map((entry) => [entry.id, entry]))
  return [...entries.values()].sort((left, right) => activityTimestamp(left) - activityTimestamp(right))
}

/** Returns a number by which messages are sorted. A message that has only a time of day comes before all others. */
function activityTimestamp({ createdAt, createdAtIso }: StrikeTeamActivityEntry): number {
  const time = Date.parse(createdAtIso || createdAt)
  if (!Number.isNaN(time)) return time
  const [, hours, minutes] = createdAt.match(/^(\d{1,2}):(\d{2})/) ?? []
  return hours ? Number(hours) * 60 + Number(minutes) : 0
}

export const findLatestActivity = (
  entries: StrikeTeamActivityEntry[],
  kind: StrikeTeamActivityEntry['kind'],
): StrikeTeamActivityEntry | undefined => entries.findLast((entry) => entry.kind === kind)
