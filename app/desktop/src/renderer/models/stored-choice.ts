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

/** Model choice stored with a task or a chat. `model` and `thinkingLevel` are kept for older versions, which do not
 * know `selection`. */
export interface ModelChoice {
  model: string
  thinkingLevel: string
  selection?: AgentSelection
}

/** Models that the user can choose from. The registry includes the custom models. */
export interface KnownModels {
  customModels: readonly AgentModelOption[]
  registry: AgentRuntimeRegistry
}

export type UsableModel = Extract<PersistedAgentSelectionResult, { ok: true }>

/** Migrates a choice that uses an old name or effort level, or a retired model. Returns `undefined` if the choice is
 * still valid, or if its model no longer exists: another model may cost more, so the user has to choose it. */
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

/** Returns the migrated choice, or the original one if its model no longer exists. */
export function resolvedChoice(choice: ModelChoice, known: KnownModels): ModelChoice {
  const stored = resolvePersistedAgentSelection({ ...choice, ...known })
  const usable = stored.ok ? stored : migratedChoice(choice, known)
  return usable ? { ...usable.legacy, selection: usable.selection } : choice
}
