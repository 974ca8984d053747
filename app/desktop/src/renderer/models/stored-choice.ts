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

/** The model choice that is stored with a task or a chat. Older versions of the application do not know `selection`,
 * so `model` and `thinkingLevel` are stored for them. */
export interface ModelChoice {
  model: string
  thinkingLevel: string
  selection?: AgentSelection
}

/** The models that the user can choose from. `registry` contains the custom models, too. */
export interface KnownModels {
  customModels: readonly AgentModelOption[]
  registry: AgentRuntimeRegistry
}

export type UsableModel = Extract<PersistedAgentSelectionResult, { ok: true }>

/** Converts a stored choice whose model was renamed or retired, or whose effort level is an old one. Returns
 * `undefined` if the choice is still valid, or if its model no longer exists. In the second case the user has to
 * choose a model, because any other model may cost more. */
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

/** Returns a stored choice with a model that can run, converted if necessary. If the model no longer exists, returns
 * the choice unchanged. */
export function resolvedChoice(choice: ModelChoice, known: KnownModels): ModelChoice {
  const stored = resolvePersistedAgentSelection({ ...choice, ...known })
  const usable = stored.ok ? stored : migratedChoice(choice, known)
  return usable ? { ...usable.legacy, selection: usable.selection } : choice
}
