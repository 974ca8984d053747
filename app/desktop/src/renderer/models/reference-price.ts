import {
  type AgentRuntimeRegistry,
  findModelProvider,
  findProviderModel,
  type ProviderModel,
  type ProviderModelPath,
} from '@quillmere/domain/registry'

/** The reference model for prices, and the number of tokens for which prices are compared. Users see each
 * model's price as a multiple of the reference model's price, such as "1.5×". */
const AGENT_MODEL_REFERENCE_PRICE_POLICY = {
  id: 'gpt-5.6-luna-text-basket-v1',
  anchor: { runtimeId: 'codex', providerId: 'zevavaduvu', modelId: 'gpt-5.6-luna-zevavaduvu' },
  inputMillions: 1,
  outputMillions: 0.2,
} as const

export type AgentModelReferencePrice = { policyId: string } & (
  | { status: 'priced'; label: string; multiplier: number; anchorModelLabel: string; isAnchor: boolean }
  | {
      status: 'unpriced'
      label: string
      reason: 'missing-model' | 'missing-anchor-pricing' | 'missing-pricing'
    }
  | { status: 'excluded'; reason: 'local' }
)

const NO_PRICE = '—'

export function agentModelReferencePrice(
  registry: AgentRuntimeRegistry,
  path: ProviderModelPath,
): AgentModelReferencePrice {
  const { id: policyId, anchor } = AGENT_MODEL_REFERENCE_PRICE_POLICY
  const unpriced = (reason: 'missing-model' | 'missing-anchor-pricing' | 'missing-pricing') =>
    ({ status: 'unpriced', label: NO_PRICE, reason, policyId }) as const

  const provider = findModelProvider(registry, path.runtimeId, path.providerId)
  const model = provider?.models.find(({ id }) => id === path.modelId)
  if (!provider || !model) return unpriced('missing-model')
  if (provider.transport === 'local-cli' || provider.billingMode === 'local-subscription')
    return { status: 'excluded', reason: 'local', policyId }

  const anchorModel = findProviderModel(registry, anchor)
  const anchorCost = textReferenceBasketCost(anchorModel?.pricing)
  if (!anchorModel || !anchorCost) return unpriced('missing-anchor-pricing')
  const cost = textReferenceBasketCost(model.pricing)
  // Models without a known price have a cost of 0. A cost of 0 is real only if the provider is free.
  if (cost === undefined || (cost === 0 && provider.billingMode !== 'free'))
    return unpriced('missing-pricing')

  const multiplier = cost / anchorCost
  return {
    status: 'priced',
    label: formatAgentModelReferencePriceMultiplier(multiplier),
    multiplier,
    anchorModelLabel: anchorModel.label,
    isAnchor:
      path.runtimeId === anchor.runtimeId &&
      path.providerId === anchor.providerId &&
      path.modelId === anchor.modelId,
    policyId,
  }
}

/** Returns what a model costs in USD for the number of input and output tokens by which all models are compared.
 * Cached input and images are not included. */
function textReferenceBasketCost(pricing: ProviderModel['pricing']): number | undefined {
  if (pricing?.kind !== 'text-tokens') return
  const { inputUsdPerMillion: input, outputUsdPerMillion: output } = pricing
  const { inputMillions, outputMillions } = AGENT_MODEL_REFERENCE_PRICE_POLICY
  const priced = [input, output].every((price) => Number.isFinite(price) && price >= 0)
  return priced ? input * inputMillions + output * outputMillions : undefined
}

export function formatAgentModelReferencePriceMultiplier(multiplier: number): string {
  if (!Number.isFinite(multiplier) || multiplier < 0) return NO_PRICE
  if (multiplier > 999) return '>999×'
  if (multiplier > 0 && multiplier < 0.05) return '<0.1×'
  return `${(Math.round(multiplier * 10) / 10).toFixed(1)}×`
}
