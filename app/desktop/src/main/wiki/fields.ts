/** Helpers that read the fields of stored records. */
import {
  type AgentSelection,
  normalizeAgentSelectionV2,
  resolvePersistedAgentSelection,
} from '@quillmere/domain/selection'

export const textOr = <Default>(value: unknown, fallback: Default): string | Default =>
  typeof value === 'string' ? value : fallback

export const trimmedText = (value: unknown): string => textOr(value, '').trim()

/** Returns the stored model selection. For an older record, creates the selection from the record's model and
 * effort. */
export function storedSelection(record: Record<string, unknown>): AgentSelection | undefined {
  const selection = normalizeAgentSelectionV2(record.selection)
  if (selection) return selection
  const [model, thinkingLevel] = [trimmedText(record.model), trimmedText(record.thinkingLevel)]
  const older = resolvePersistedAgentSelection({ model, thinkingLevel })
  return older.ok ? older.selection : undefined
}
