import { DEFAULT_AGENT_MODEL } from '@quillmere/domain/catalog'
import { resolvePersistedAgentSelection } from '@quillmere/domain/selection'
import { createMemo, createSignal, untrack } from 'solid-js'
import {
  DEFAULT_AGENT_SELECTION_V2,
  DEFAULT_THINKING_LEVEL,
  isAgentSelectionBalanceBlocked,
} from '../models/lookup.ts'
import {
  type KnownModels,
  type ModelChoice,
  migratedChoice,
  resolvedChoice,
  type UsableModel,
} from '../models/stored-choice.ts'

const usualChoice: ModelChoice = {
  model: DEFAULT_AGENT_MODEL,
  thinkingLevel: DEFAULT_THINKING_LEVEL,
  selection: DEFAULT_AGENT_SELECTION_V2,
}

export interface ModelOptions {
  /** What the first chat begins with. */
  defaultChoice: () => ModelChoice | undefined
  models: () => KnownModels
  balanceUsdCents: () => number | null
  onInsufficientBalance: () => void
}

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
    untrack(() => resolvePersistedAgentSelection({ ...choice, ...options.models() }))

  /** Nothing, and a word to the user, when the model is no longer there. */
  function usable(choice: Partial<ModelChoice>): UsableModel | undefined {
    const answer = resolve(choice)
    if (answer.ok) return answer
    setError(answer.error.message)
  }

  return {
    activeChoice,
    renewed: (choice: ModelChoice) => migratedChoice(choice, options.models()),
    setChosen,
    usable,
    /** It is that of the open chat, also when nothing runs with it any more: another one may cost money. */
    forNewChat: (): ModelChoice => untrack(() => resolvedChoice(activeChoice(), options.models())),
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
