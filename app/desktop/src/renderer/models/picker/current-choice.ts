import {
  type AgentSelection,
  type AgentSelectionResolution,
  agentSelectionV2FromLegacy,
  resolvePersistedAgentSelection,
} from '@quillmere/domain/selection'
import { t } from '../../text/t.ts'
import { resolveAgentThinkingLevelId } from '../effort.ts'
import { firstSelectableAgentModel, selectableAgentModelById } from '../lookup.ts'
import { type KnownModels, type ModelChoice, migratedChoice } from '../stored-choice.ts'

interface CurrentChoice {
  /** The selection that the picker shows when it opens. */
  selection: AgentSelection
  runtimeLabel: string
  providerLabel: string
  modelLabel: string
  effortLabel: string
}

export function currentChoice(owner: ModelChoice, known: KnownModels): CurrentChoice {
  const stored = resolvePersistedAgentSelection({ ...owner, ...known })
  const usable = stored.ok ? stored : migratedChoice(owner, known)
  if (usable) return { selection: usable.selection, ...labelsOf(usable.resolved) }
  // The stored model no longer exists. Only suggest another model: the user has to confirm it, because it may cost
  // more.
  const { customModels } = known
  const option =
    selectableAgentModelById(owner.model, customModels) ?? firstSelectableAgentModel(customModels)
  const effort = resolveAgentThinkingLevelId(option.id, owner.thinkingLevel, customModels)
  const selection = agentSelectionV2FromLegacy(option.id, effort, customModels)!
  return { selection, runtimeLabel: '', providerLabel: '', modelLabel: t('modelGone'), effortLabel: '' }
}

/** Returns the labels of a resolved selection. The effort level is also taken from the resolved selection and
 * not from the stored choice, because the resolved level is the one that runs and is paid for. */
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
