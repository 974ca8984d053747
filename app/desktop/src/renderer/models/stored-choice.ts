import type { AgentModelOption } from '@quillmere/domain/catalog'
import { type AgentRuntimeRegistry, findModelProvider } from '@quillmere/domain/registry'
import {
  type AgentSelection,
  agentSelectionV2FromLegacy,
  type PersistedAgentSelectionResult,
  resolvePersistedAgentSelection,
} from '@quillmere/domain/selection'
import { resolveAgentThinkingLevelId } from './effort.ts'
import {
  DEFAULT_THINKING_LEVEL,
  findAgentModel,
  firstSelectableAgentModel,
  selectableAgentModelById,
} from './lookup.ts'

/** What a task or a chat keeps of its model. The older pair of fields stands beside the selection for readers that do
 * not know it. */
export interface ModelChoice {
  model: string
  thinkingLevel: string
  selection?: AgentSelection
}

export interface KnownModels {
  customModels: readonly AgentModelOption[]
  registry: AgentRuntimeRegistry
}

export type UsableModel = Extract<PersistedAgentSelectionResult, { ok: true }>

/** What a choice means today that was made under an older name or effort, or with a retired model. Nothing while it
 * holds, and where somebody else would be paid for it. */
export function renewedChoice(choice: ModelChoice, known: KnownModels): UsableModel | undefined {
  if (resolvePersistedAgentSelection({ ...choice, ...known }).ok) return
  const { customModels, registry } = known
  const named = findAgentModel(choice.model, customModels)
  const before = choice.selection ?? (named && agentSelectionV2FromLegacy(named.id, '', customModels))
  if (!before) return
  const billingOf = ({ runtimeId, providerId }: AgentSelection) =>
    findModelProvider(registry, runtimeId, providerId)?.billingMode
  const candidates = [
    selectableAgentModelById(choice.model, customModels),
    firstSelectableAgentModel(customModels),
  ]
  for (const option of candidates) {
    if (!option) continue
    const level = choice.thinkingLevel || DEFAULT_THINKING_LEVEL
    const effort = resolveAgentThinkingLevelId(option.id, level, customModels)
    const selection = agentSelectionV2FromLegacy(option.id, effort, customModels)
    const answer = resolvePersistedAgentSelection({ selection, ...known })
    if (!answer.ok) continue
    const { providerId, modelId } = answer.selection
    const isSame = providerId === before.providerId && modelId === before.modelId
    const isOnBalance = [before, answer.selection].every((one) => billingOf(one) === 'quillmere-balance')
    if (isSame || isOnBalance) return answer
  }
}
