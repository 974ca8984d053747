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
  /** The model that is selected while the user has no chats. */
  defaultChoice: () => ModelChoice | undefined
  models: () => KnownModels
  balanceUsdCents: () => number | null
  onInsufficientBalance: () => void
}

/** Manages which model the open chat uses. A new chat starts with the model of the open chat. */
export function createModelChoice(
  options: ModelOptions,
  activeConversation: () => ModelChoice | undefined,
  setError: (message: string) => void,
) {
  /** The model that the user has selected while no chat is open. */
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

  /** Returns the model that a stored choice stands for. If that model no longer exists, shows an error and returns
   * `undefined`. */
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
    /** Returns the open chat's model, for a new chat. It is kept even if it no longer exists: any other model could
     * cost more, so the user has to choose one. */
    forNewChat: (): ModelChoice => untrack(() => resolvedChoice(activeChoice(), options.models())),
    /** Returns false if the balance is too low for the model, and tells the user so. Returns true for a model that no
     * longer exists, because `usable` reports that error. */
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
