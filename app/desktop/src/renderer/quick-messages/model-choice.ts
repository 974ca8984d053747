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
  /** Model for the first chat. */
  defaultChoice: () => ModelChoice | undefined
  models: () => KnownModels
  balanceUsdCents: () => number | null
  onInsufficientBalance: () => void
}

/** Model of the open chat. New chats start with the same one. */
export function createModelChoice(
  options: ModelOptions,
  activeConversation: () => ModelChoice | undefined,
  setError: (message: string) => void,
) {
  /** Model chosen while there is no chat. */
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

  /** Returns the resolved model. If it no longer exists, shows an error and returns `undefined`. */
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
    /** Model for a new chat: that of the open chat, even if it no longer exists. Another one could cost money. */
    forNewChat: (): ModelChoice => untrack(() => resolvedChoice(activeChoice(), options.models())),
    /** Returns false and notifies the user if the balance is too low for the model. Returns true for models that no
     * longer exist: starting one reports its own error. */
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
