import type { AgentModelOption } from '@quillmere/domain/catalog'
import type { AgentRuntimeRegistry } from '@quillmere/domain/registry'
import {
  type AgentSelection,
  type AgentSelectionResolution,
  agentSelectionV2FromLegacy,
  resolveAgentSelection,
  resolvePersistedAgentSelection,
} from '@quillmere/domain/selection'
import { t } from '../../text/t.ts'
import { displayAgentThinkingLevel, resolveAgentThinkingLevelId } from '../effort.ts'
import { firstSelectableAgentModel, selectableAgentModelById } from '../lookup.ts'

/** What the owner of a picker has stored: the selection, and the two fields of older records. */
interface OwnersChoice {
  model: string
  thinkingLevel: string
  selection?: AgentSelection
}

interface CurrentChoice {
  /** Where the next pending choice starts. */
  selection: AgentSelection
  runtimeLabel: string
  providerLabel: string
  modelLabel: string
  effortLabel: string
}

export function currentChoice(
  owner: OwnersChoice,
  customModels: readonly AgentModelOption[],
  registry: AgentRuntimeRegistry,
): CurrentChoice {
  const option =
    selectableAgentModelById(owner.model, customModels) ?? firstSelectableAgentModel(customModels)
  const effort = resolveAgentThinkingLevelId(option.id, owner.thinkingLevel, customModels)
  const stored = resolvePersistedAgentSelection({
    selection: owner.selection,
    model: option.id,
    thinkingLevel: effort,
    customModels,
    registry,
  })
  if (stored.ok) return { selection: stored.selection, ...labelsOf(stored.resolved) }

  const selection = agentSelectionV2FromLegacy(option.id, effort, customModels)!
  // Nothing runs with it, and nothing takes its place unasked: that may cost money.
  if (owner.selection)
    return { selection, runtimeLabel: '', providerLabel: '', modelLabel: t('modelGone'), effortLabel: '' }
  const older = resolveAgentSelection(registry, selection)
  if (older.ok) return { selection, ...labelsOf(older.value) }
  return {
    selection,
    runtimeLabel: '',
    providerLabel: '',
    modelLabel: option.label,
    effortLabel: displayAgentThinkingLevel(option.id, owner.thinkingLevel, customModels),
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
