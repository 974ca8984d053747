import type { AgentModelOption } from '@quillmere/domain/catalog'
import type { AgentRuntimeRegistry } from '@quillmere/domain/registry'
import {
  type AgentSelection,
  type AgentSelectionResolution,
  agentSelectionV2FromLegacy,
  resolvePersistedAgentSelection,
} from '@quillmere/domain/selection'
import { resolveAgentThinkingLevelId } from '../effort.ts'
import { firstSelectableAgentModel, selectableAgentModelById } from '../lookup.ts'

/** What the owner of a picker has stored: the selection, and the two fields of older records. */
export interface OwnersChoice {
  model: string
  thinkingLevel: string
  selection?: AgentSelection
}

export interface CurrentChoice {
  /** Where the next pending choice starts. */
  selection: AgentSelection
  runtimeLabel: string
  providerLabel: string
  modelLabel: string
  effortLabel: string
}

/** A stored choice that would not run is not replaced by another model: that may cost money, and the user has not
 * chosen it. */
export function currentChoice(
  { model, thinkingLevel, selection }: OwnersChoice,
  customModels: readonly AgentModelOption[],
  registry: AgentRuntimeRegistry,
): CurrentChoice {
  const stored = resolvePersistedAgentSelection({ selection, model, thinkingLevel, customModels, registry })
  if (stored.ok) return { selection: stored.selection, ...labelsOf(stored.resolved) }

  const nearest = selectableAgentModelById(model, customModels) ?? firstSelectableAgentModel(customModels)
  const effort = resolveAgentThinkingLevelId(nearest.id, thinkingLevel, customModels)
  return {
    selection: agentSelectionV2FromLegacy(nearest.id, effort, customModels)!,
    runtimeLabel: '',
    providerLabel: '',
    modelLabel: 'Choose a Model',
    effortLabel: '',
  }
}

/** The effort is read from the model itself: it is what will be used and paid for. */
function labelsOf({ runtime, provider, model, selection }: AgentSelectionResolution) {
  const effort = model.parameters.find(({ id }) => id === 'effort')
  const level = effort?.kind === 'enum' && effort.options.find(({ id }) => id === selection.parameters.effort)
  return {
    runtimeLabel: runtime.label,
    providerLabel: provider.label,
    modelLabel: model.label,
    effortLabel: level ? level.label : '',
  }
}
