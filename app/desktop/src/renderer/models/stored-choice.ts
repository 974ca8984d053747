import type { AgentModelOption } from '@quillmere/domain/catalog'
import type { AgentRuntimeRegistry } from '@quillmere/domain/registry'
import {
  type AgentSelection,
  agentSelectionV2FromLegacy,
  type PersistedAgentSelectionResult,
  resolvePersistedAgentSelection,
} from '@quillmere/domain/selection'
import { resolveAgentThinkingLevelId } from './effort.ts'
import { DEFAULT_THINKING_LEVEL, findAgentModel } from './lookup.ts'

/** What a task or a chat keeps of its model. The older pair of fields stands beside the selection for readers that do
 * not know it. */
export interface ModelChoice {
  model: string
  thinkingLevel: string
  selection?: AgentSelection
}

/** Those that the user may choose from, and the user's own among them. */
export interface KnownModels {
  customModels: readonly AgentModelOption[]
  registry: AgentRuntimeRegistry
}

export type UsableModel = Extract<PersistedAgentSelectionResult, { ok: true }>

/** What a choice means today that was made under an older name or effort, or with a model that this version has retired.
 * Nothing while it holds, and where its model is away: another one may cost more, so its user chooses. */
export function migratedChoice(choice: ModelChoice, known: KnownModels): UsableModel | undefined {
  if (resolvePersistedAgentSelection({ ...choice, ...known }).ok) return
  const { customModels } = known
  const { selection: chosen, thinkingLevel } = choice
  const named = findAgentModel(chosen?.modelId ?? choice.model, customModels)
  if (!named || (chosen && chosen.modelId !== named.id)) return
  const id = named.successor ?? named.id
  const effort = resolveAgentThinkingLevelId(id, thinkingLevel || DEFAULT_THINKING_LEVEL, customModels)
  const selection = agentSelectionV2FromLegacy(id, effort, customModels)
  const answer = resolvePersistedAgentSelection({ selection, ...known })
  return answer.ok ? answer : undefined
}

/** The choice as it counts today, and as it was made where nothing runs with it any more. */
export function resolvedChoice(choice: ModelChoice, known: KnownModels): ModelChoice {
  const stored = resolvePersistedAgentSelection({ ...choice, ...known })
  const usable = stored.ok ? stored : migratedChoice(choice, known)
  return usable ? { ...usable.legacy, selection: usable.selection } : choice
}
