import { type AgentModelOption, DEFAULT_AGENT_MODEL } from '@quillmere/domain/catalog'
import type { AgentRuntimeRegistry } from '@quillmere/domain/registry'
import {
  agentSelectionV2FromLegacy,
  type PersistedAgentSelectionResult,
  resolvePersistedAgentSelection,
} from '@quillmere/domain/selection'
import { createMemo, createSignal, untrack } from 'solid-js'
import { resolveAgentThinkingLevelId } from '../models/effort.ts'
import {
  DEFAULT_AGENT_SELECTION_V2,
  DEFAULT_THINKING_LEVEL,
  isAgentSelectionBalanceBlocked,
  selectableAgentModelById,
} from '../models/lookup.ts'
import type { ModelChoice } from './records.ts'

const usualChoice: ModelChoice = {
  model: DEFAULT_AGENT_MODEL,
  thinkingLevel: DEFAULT_THINKING_LEVEL,
  selection: DEFAULT_AGENT_SELECTION_V2,
}

export interface ModelOptions {
  /** What the first chat begins with. */
  defaultChoice: () => ModelChoice | undefined
  customModels: () => readonly AgentModelOption[]
  modelRegistry: () => AgentRuntimeRegistry
  balanceUsdCents: () => number | null
  onInsufficientBalance: () => void
}
type Usable = Extract<PersistedAgentSelectionResult, { ok: true }>

/** The model of the open chat, which is also that of the next new one. */
export function createModelChoice(
  options: ModelOptions,
  activeConversation: () => ModelChoice | undefined,
  setError: (message: string) => void,
) {
  /** Chosen while there is no chat. */
  const [chosen, setChosen] = createSignal<ModelChoice>()
  const activeChoice = createMemo((): ModelChoice => {
    const choice = activeConversation() ?? chosen() ?? options.defaultChoice() ?? usualChoice
    const { model, thinkingLevel, selection } = choice
    return {
      model: model || usualChoice.model,
      thinkingLevel: thinkingLevel || usualChoice.thinkingLevel,
      selection,
    }
  })

  const resolve = (choice: Partial<ModelChoice>) =>
    untrack(() =>
      resolvePersistedAgentSelection({
        ...choice,
        customModels: options.customModels(),
        registry: options.modelRegistry(),
      }),
    )

  /** Nothing, and a word to the user, when the model is no longer there. */
  function usable(choice: Partial<ModelChoice>): Usable | undefined {
    const answer = resolve(choice)
    if (answer.ok) return answer
    setError(answer.error.message)
  }

  /** What a choice means today that was made under an older name or effort, or with a retired model. Nothing while it
   * holds, or where another provider would have to be paid for it. */
  function upToDate(choice: ModelChoice): Usable | undefined {
    if (resolve(choice).ok) return
    const customModels = options.customModels()
    const option = selectableAgentModelById(choice.model, customModels)
    if (!option) return
    const effort = resolveAgentThinkingLevelId(
      option.id,
      choice.thinkingLevel || DEFAULT_THINKING_LEVEL,
      customModels,
    )
    const answer = resolve({ selection: agentSelectionV2FromLegacy(option.id, effort, customModels) })
    const isPaidAlike =
      answer.ok &&
      (choice.selection?.providerId ?? answer.selection.providerId) === answer.selection.providerId
    return answer.ok && isPaidAlike ? answer : undefined
  }

  return {
    activeChoice,
    upToDate,
    setChosen,
    usable,
    forNewChat(): Usable | undefined {
      const choice = untrack(activeChoice)
      return usable(resolve(choice).ok ? choice : usualChoice)
    },
    /** Tells the user when not. A model that is no longer there costs nothing: whoever runs it will say so. */
    isAffordable(choice: Partial<ModelChoice>): boolean {
      const answer = resolve(choice)
      const balance = untrack(options.balanceUsdCents)
      if (!answer.ok || !isAgentSelectionBalanceBlocked(answer.resolved, balance)) return true
      options.onInsufficientBalance()
      return false
    },
  }
}

export type ModelChoices = ReturnType<typeof createModelChoice>
