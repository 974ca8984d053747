import type { AgentRuntimeRegistry } from '@quillmere/domain/registry'
import {
  type AgentSelection,
  normalizeAgentSelectionV2,
  resolveAgentSelection,
} from '@quillmere/domain/selection'
import { DEFAULT_AGENT_SELECTION_V2 } from '../models/lookup.ts'
import { fieldsOf } from '../models/usage-fields.ts'

/** Kinds of work, such as testing. For each of them, the user selects a model. The built-in roles use these models. */
export type StrikeTeamModelRoute = 'script' | 'requirements' | 'testing' | 'solution' | 'architecture'
export type StrikeTeamModelPool = Record<StrikeTeamModelRoute, AgentSelection>

/** The default model for each kind of work. `undefined` stands for the model that coordinates the team. That
 * model is also used if a default model is not available. */
const DEFAULT_ROUTE_MODEL_IDS: Record<StrikeTeamModelRoute, string | undefined> = {
  script: 'gpt-5.6-terra-zevavaduvu',
  requirements: 'glm-5.2-openrouter',
  testing: 'gpt-5.5-zevavaduvu',
  solution: 'qwen3.7-plus-openrouter',
  architecture: undefined,
}

interface StrikeTeamModelOption {
  key: string
  providerLabel: string
  modelLabel: string
  selection: AgentSelection
}

/** Returns a text that identifies a model. Selections that differ only in parameters, such as the effort level, have
 * the same text. */
export const strikeTeamModelOptionKey = ({ runtimeId, providerId, modelId }: AgentSelection): string =>
  [runtimeId, providerId, modelId].join('\u0001')

export const buildStrikeTeamModelOptions = (registry: AgentRuntimeRegistry): StrikeTeamModelOption[] =>
  registry.runtimes.flatMap((runtime) =>
    runtime.providers.flatMap((provider) =>
      provider.models
        .filter(
          ({ availability, capabilities }) => availability === 'available' && capabilities.includes('agent'),
        )
        .map((model) => {
          const selection: AgentSelection = {
            version: 2,
            runtimeId: runtime.id,
            providerId: provider.id,
            modelId: model.id,
            parameters: model.defaultParameters,
          }
          return {
            key: strikeTeamModelOptionKey(selection),
            providerLabel: provider.label,
            modelLabel: model.label,
            selection,
          }
        }),
    ),
  )

/** Reads a stored model selection. Returns `undefined` if it is invalid or if the model is not available. */
export function resolvePoolSelection(
  value: unknown,
  registry: AgentRuntimeRegistry,
): AgentSelection | undefined {
  const selection = normalizeAgentSelectionV2(value)
  const result = selection && resolveAgentSelection(registry, selection)
  return result?.ok ? result.value.selection : undefined
}

/** Returns a model for each kind of work: the stored one if it is available, otherwise the default. Throws if no
 * model can run as an agent. */
export function normalizeStrikeTeamModelPool(
  value: unknown,
  coordinatorSelection: AgentSelection,
  registry: AgentRuntimeRegistry,
): StrikeTeamModelPool {
  const options = buildStrikeTeamModelOptions(registry)
  const coordinator =
    resolvePoolSelection(coordinatorSelection, registry) ??
    resolvePoolSelection(DEFAULT_AGENT_SELECTION_V2, registry) ??
    options[0]?.selection
  if (!coordinator) throw new Error('Strike Team requires at least one available Agent ProviderModel.')

  const stored = fieldsOf(value)
  const byModel = new Map(options.map(({ selection }) => [selection.modelId, selection]))
  const choose = (route: StrikeTeamModelRoute) =>
    resolvePoolSelection(stored[route], registry) ??
    byModel.get(DEFAULT_ROUTE_MODEL_IDS[route] ?? '') ??
    coordinator
  return {
    script: choose('script'),
    requirements: choose('requirements'),
    testing: choose('testing'),
    solution: choose('solution'),
    architecture: choose('architecture'),
  }
}
