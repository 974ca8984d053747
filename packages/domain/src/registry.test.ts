import { expect, test } from 'vitest'
import { AGENT_RUNTIME_IDS } from './agent-clients.ts'
import { AGENT_RUNTIME_REGISTRY, buildAgentRuntimeRegistry } from './build-registry.ts'
import { AGENT_MODEL_OPTIONS, type AgentModelOption } from './catalog.ts'
import {
  buildCustomAgentModelOption,
  type CustomModelConfig,
  normalizeCustomBaseUrl,
} from './custom-models.ts'
import { managedTextPricing } from './prices.ts'
import { resolveAgentSelection } from './selection.ts'
import { validateAgentRuntimeRegistry } from './validate-registry.ts'

const config = (fields: Partial<CustomModelConfig>): CustomModelConfig => ({
  id: 'mine',
  providerId: 'lab',
  providerLabel: 'My lab',
  label: 'Mine',
  standardModelId: 'glm-5.2',
  upstreamModel: 'glm-x',
  baseUrl: 'https://models.example/v1',
  wireApi: 'chat',
  createdAt: '',
  updatedAt: '',
  ...fields,
})
const option = (fields: Partial<CustomModelConfig>) => buildCustomAgentModelOption(config(fields))

test('every model on offer runs with its own defaults', () => {
  const offered: string[] = []
  const refused: string[] = []
  for (const runtime of AGENT_RUNTIME_REGISTRY.runtimes)
    for (const provider of runtime.providers)
      for (const model of provider.models) {
        if (model.availability !== 'available' || !model.capabilities.includes('agent')) continue
        const result = resolveAgentSelection(AGENT_RUNTIME_REGISTRY, {
          version: 2,
          runtimeId: runtime.id,
          providerId: provider.id,
          modelId: model.id,
          parameters: model.defaultParameters,
        })
        offered.push(model.id)
        if (!result.ok) refused.push(result.error.message)
      }
  expect(refused).toEqual([])
  expect(offered).not.toEqual([])
})

test('the built-in registry keeps the order and the holds of the catalog', () => {
  expect(AGENT_RUNTIME_REGISTRY.runtimes.map(({ id }) => id)).toEqual(AGENT_RUNTIME_IDS)
  const providers = AGENT_RUNTIME_REGISTRY.runtimes.flatMap((runtime) => runtime.providers)
  const catalog = AGENT_MODEL_OPTIONS.map(({ id }) => id)
  const held = providers.map(({ models }) => models.map(({ id }) => id).filter((id) => catalog.includes(id)))
  expect(held.flat().toSorted()).toEqual(catalog.toSorted())
  for (const ids of held) expect(ids).toEqual(catalog.filter((id) => ids.includes(id)))
  for (const { id, availability, models } of providers)
    expect([id, models.some((model) => model.availability === 'available')]).toEqual([
      id,
      availability === 'available',
    ])
})

test('models that the user added stand under their providers, with the levels of their template', () => {
  const registry = buildAgentRuntimeRegistry([
    option({ id: 'a' }),
    option({ id: 'b', providerId: 'other', providerLabel: 'Other' }),
    option({ id: 'c', label: '', upstreamModel: '', standardModelId: 'gone', providerLabel: 'Renamed' }),
  ])
  const added = registry.runtimes[0]!.providers.slice(4)
  expect(added.map(({ id, label, models }) => [id, label, models.map((model) => model.id)])).toEqual([
    ['custom-provider:lab', 'My lab', ['custom:a', 'custom:c']],
    ['custom-provider:other', 'Other', ['custom:b']],
  ])
  const [glm, unknown] = added[0]!.models
  expect(glm).toMatchObject({
    upstreamModelId: 'glm-x',
    defaultParameters: { effort: 'max' },
    parameters: [
      {
        options: [
          { id: 'max', upstreamValue: 'xhigh' },
          { id: 'high', upstreamValue: 'high' },
        ],
      },
    ],
  })
  expect(unknown).toMatchObject({
    label: 'GPT-5.4',
    upstreamModelId: 'gpt-5.4',
    defaultParameters: { effort: 'low' },
  })
})

test('a registry that cannot be is refused with all its problems', () => {
  const twice = () =>
    buildAgentRuntimeRegistry([
      option({ id: 'a' }),
      option({ id: 'a' }),
      option({ id: 'b' }),
      option({ id: 'b' }),
    ])
  expect(twice).toThrow(
    [
      'Invalid Agent Runtime registry:',
      '- [duplicate-model] codex/custom-provider:lab/custom:a: Model custom:a is duplicated in provider custom-provider:lab.',
      '- [duplicate-model] codex/custom-provider:lab/custom:b: Model custom:b is duplicated in provider custom-provider:lab.',
    ].join('\n'),
  )
  const bare: AgentModelOption = { ...option({}), id: 'mine', providerInstanceId: undefined }
  expect(() => buildAgentRuntimeRegistry([bare])).toThrow('Custom model id mine must start with custom:.')
})

test('validation finds every kind of slip', () => {
  const registry = structuredClone(AGENT_RUNTIME_REGISTRY)
  const [codex, claude] = registry.runtimes
  const [sol, image, terra, luna, gpt, fable] = codex!.providers[0]!.models
  sol!.defaultParameters = { speed: 1 }
  image!.capabilities = []
  terra!.parameters.push({ ...terra!.parameters[0]! })
  luna!.defaultParameters.effort = 'ultra'
  const effort = gpt!.parameters[0]!
  if (effort.kind === 'enum') effort.options.push(effort.options[0]!)
  gpt!.imageGeneration = undefined
  fable!.imageGeneration = { status: 'unavailable', reason: ' ' }
  codex!.providers.push({ ...codex!.providers[3]!, models: [] })
  claude!.providers[0]!.models[0]!.imageGeneration = sol!.imageGeneration
  codex!.providers[3]!.models.splice(1, 1)
  registry.runtimes.push({ ...claude!, providers: [] })
  const codes = new Set(validateAgentRuntimeRegistry(registry).map(({ code }) => code))
  expect([...codes]).toEqual([
    'missing-default-parameter',
    'unknown-default-parameter',
    'duplicate-parameter',
    'invalid-default-parameter',
    'duplicate-parameter-option',
    'duplicate-provider',
    'duplicate-runtime',
    'invalid-image-model-capability',
    'missing-image-generation-policy',
    'invalid-image-generation-reason',
    'missing-image-model',
    'missing-image-provider',
  ])
})

test('prices in yuan become dollars without rounding', () => {
  expect(managedTextPricing['gpt-5.5-zevavaduvu'].inputUsdPerMillion).toBe(0.7352941176470589)
})

test.each([
  [' https://a.example/api/// ', 'https://a.example/api/v1'],
  ['https://a.example/v1/', 'https://a.example/v1'],
  ['https://a.example/api/paas/v4', 'https://a.example/api/paas/v4'],
  ['https://a.example/v1beta/openai/', 'https://a.example/v1beta/openai'],
  // URLs that an earlier version has stored: it appended "/v1" even if there was a version already.
  ['https://a.example/api/paas/v4/v1', 'https://a.example/api/paas/v4'],
  ['https://a.example/v1beta/openai/v1', 'https://a.example/v1beta/openai'],
  ['https://a.example/client/v4/accounts/7/ai/v1', 'https://a.example/client/v4/accounts/7/ai/v1'],
  ['  ', ''],
])('the address %j becomes %j', (given, expected) => {
  expect(normalizeCustomBaseUrl(given)).toBe(expected)
})
