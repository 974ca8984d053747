import type { AgentRuntimeId } from '@quillmere/domain/agent-clients'
import {
  type AgentRuntimeRegistry,
  type BillingMode,
  findModelProvider,
  type ImageGenerationPolicy,
  type ProviderModel,
} from '@quillmere/domain/registry'
import type { AgentSelection, ImageGenerationRoute } from '@quillmere/domain/selection'
import type { JsonRecord, JsonValue } from '@quillmere/domain/stable-json'

/** The choice in the open picker. It can be incomplete, for example when the user has just changed the provider. */
export interface AgentSelectionDraft {
  runtimeId: AgentRuntimeId
  providerId?: string
  modelId?: string
  parameters: JsonRecord
}

export type SelectorStep = 'runtime' | 'provider' | 'model' | 'parameters'
export const SELECTOR_STEPS: readonly SelectorStep[] = ['runtime', 'provider', 'model', 'parameters']

export const agentSelectionDraft = (selection: AgentSelection): AgentSelectionDraft => ({
  runtimeId: selection.runtimeId,
  providerId: selection.providerId,
  modelId: selection.modelId,
  parameters: { ...selection.parameters },
})

export const selectAgentRuntimeDraft = (
  draft: AgentSelectionDraft,
  runtimeId: AgentRuntimeId,
): AgentSelectionDraft => (draft.runtimeId === runtimeId ? draft : { runtimeId, parameters: {} })

export const selectModelProviderDraft = (
  draft: AgentSelectionDraft,
  providerId: string,
): AgentSelectionDraft =>
  draft.providerId === providerId ? draft : { runtimeId: draft.runtimeId, providerId, parameters: {} }

/** Selects a model and sets its parameters to their defaults, even if the model was selected before. */
export const selectProviderModelDraft = (
  draft: AgentSelectionDraft,
  model: ProviderModel,
): AgentSelectionDraft => ({ ...draft, modelId: model.id, parameters: { ...model.defaultParameters } })

export const updateAgentParameterDraft = (
  draft: AgentSelectionDraft,
  parameterId: string,
  value: JsonValue,
): AgentSelectionDraft => ({ ...draft, parameters: { ...draft.parameters, [parameterId]: value } })

export const completeAgentSelectionDraft = ({
  runtimeId,
  providerId,
  modelId,
  parameters,
}: AgentSelectionDraft): AgentSelection | undefined =>
  providerId && modelId
    ? { version: 2, runtimeId, providerId, modelId, parameters: { ...parameters } }
    : undefined

export function selectorStepLabel(step: SelectorStep): string {
  if (step === 'runtime') return 'Agent Client'
  if (step === 'provider') return 'Model Provider'
  return step === 'model' ? 'Provider Model' : 'Options'
}

export function billingModeLabel(mode: BillingMode): string {
  if (mode === 'quillmere-balance') return 'Quillmere Balance'
  if (mode === 'provider-direct') return 'Provider direct billing'
  return mode === 'local-subscription' ? 'Local account or subscription' : 'Free'
}

export const imageRouteLabel = (route: ImageGenerationRoute): string =>
  route.status === 'available'
    ? `Image model · ${route.provider.label} · ${route.model.label}`
    : `Image model unavailable · ${route.reason}`

/** Returns which provider and model generate images for the selected model, or the reason why no images can be
 * generated. */
export function imageRouteOf(
  registry: AgentRuntimeRegistry,
  runtimeId: AgentRuntimeId,
  policy: ImageGenerationPolicy,
): ImageGenerationRoute {
  if (policy.status === 'unavailable') return policy
  const provider = findModelProvider(registry, runtimeId, policy.model.providerId)
  const model = provider?.models.find(({ id }) => id === policy.model.modelId)
  return provider && model
    ? { status: 'available', execution: policy.execution, provider, model }
    : {
        status: 'unavailable',
        reason: 'The configured image-generation ProviderModel is unavailable.',
      }
}
