import { AGENT_RUNTIME_REGISTRY } from '@quillmere/domain/build-registry'
import { buildCustomAgentModelOption } from '@quillmere/domain/custom-models'
import { resolvePersistedAgentSelection } from '@quillmere/domain/selection'
import { expect, test } from 'vitest'
import { effortSliderIndexForKey, effortSliderState, resolveAgentThinkingLevelId } from './effort.ts'
import {
  DEFAULT_AGENT_SELECTION_V2,
  displayAgentModelName,
  findAgentModel,
  hasSelectableAgentModel,
  isAgentSelectionBalanceBlocked,
  selectableAgentModelById,
} from './lookup.ts'
import { agentModelReferencePrice, formatAgentModelReferencePriceMultiplier } from './reference-price.ts'

const mine = buildCustomAgentModelOption({
  id: 'mine',
  providerId: 'lab',
  providerLabel: 'Lab',
  label: 'GPT-5.5',
  standardModelId: 'gpt-5.5',
  upstreamModel: 'lab/one',
  baseUrl: '',
  wireApi: 'chat',
  createdAt: '',
  updatedAt: '',
})

test.each([
  [' GPT 5.3_Codex ', 'local-gpt-5.5', 'local-gpt-5.5'],
  ['gpt-5.6-sol', 'gpt-5.6-sol-zevavaduvu', 'gpt-5.6-sol-zevavaduvu'],
  ['GPT-5.5', 'gpt-5.5-zevavaduvu', 'gpt-5.5-zevavaduvu'],
  ['Claude Fable 5', 'claude-fable-5-skyhope', 'gpt-5.6-sol-zevavaduvu'],
  ['Lab/One', 'custom:mine', 'custom:mine'],
  ['constructor', undefined, undefined],
  ['', undefined, undefined],
])('the name %j means %s and starts the picker at %s', (name, found, start) => {
  expect(findAgentModel(name, [mine])?.id).toBe(found)
  expect(selectableAgentModelById(name, [mine])?.id).toBe(start)
})

test('a name that means nothing is shown as it stands', () => {
  expect(displayAgentModelName('Some_Model')).toBe('Some_Model')
  expect(displayAgentModelName()).toBe('GPT-5.6 Sol')
})

test.each([
  ['glm-5.2-openrouter', ' XHIGH ', 'max'],
  ['glm-5.2-openrouter', '', 'max'],
  ['gpt-5.5-zevavaduvu', 'Extra High', 'xhigh'],
  ['gpt-5.5-zevavaduvu', 'max', 'xhigh'],
])('%s with the level %j starts at %s', (model, level, expected) => {
  expect(resolveAgentThinkingLevelId(model, level)).toBe(expected)
})

test('only a known, empty balance blocks, and only what it pays for', () => {
  const resolved = (input: object) => {
    const result = resolvePersistedAgentSelection(input)
    if (!result.ok) throw new Error(result.error.message)
    return result.resolved
  }
  const gateway = resolved({ selection: DEFAULT_AGENT_SELECTION_V2 })
  expect([0, 1, undefined, null].map((cents) => isAgentSelectionBalanceBlocked(gateway, cents))).toEqual([
    true,
    false,
    false,
    false,
  ])
  expect(isAgentSelectionBalanceBlocked(resolved({ model: 'local-gpt-5.5', thinkingLevel: 'low' }), 0)).toBe(
    false,
  )
  expect(hasSelectableAgentModel()).toBe(true)
  expect(hasSelectableAgentModel({ runtimes: [] })).toBe(false)
})

test('models are priced against the anchor of the registry that is shown', () => {
  const price = (providerId: string, modelId: string, registry = AGENT_RUNTIME_REGISTRY) => {
    const found = agentModelReferencePrice(registry, { runtimeId: 'codex', providerId, modelId })
    return 'label' in found ? found.label : found.reason
  }
  expect(price('zevavaduvu', 'gpt-5.6-luna-zevavaduvu')).toBe('1.0×')
  expect(price('zevavaduvu', 'gpt-5.6-sol-zevavaduvu')).toBe('5.0×')
  expect(price('zevavaduvu', 'gpt-image-2')).toBe('—')
  expect(price('zevavaduvu', 'gone')).toBe('—')
  expect(price('local', 'local-gpt-5.5')).toBe('local')

  const free = structuredClone(AGENT_RUNTIME_REGISTRY)
  const [gateway, openRouter] = free.runtimes[0]!.providers
  openRouter!.billingMode = 'free'
  openRouter!.models[0]!.pricing = {
    kind: 'text-tokens',
    inputUsdPerMillion: 0,
    cachedInputUsdPerMillion: 0,
    outputUsdPerMillion: 0,
  }
  expect(price('openrouter', 'glm-5.2-openrouter', free)).toBe('0.0×')
  gateway!.models.find(({ id }) => id.includes('luna'))!.pricing = undefined
  expect(price('openrouter', 'kimi-k3-openrouter', free)).toBe('—')
})

test.each([
  [Number.NaN, '—'],
  [0.04, '<0.1×'],
  [0.05, '0.1×'],
  [0.35, '0.4×'],
  [999, '999.0×'],
  [1000, '>999×'],
])('a multiplier of %d reads %s', (multiplier, label) => {
  expect(formatAgentModelReferencePriceMultiplier(multiplier)).toBe(label)
})

const options = (...ids: string[]) => ids.map((id) => ({ id, label: id, upstreamValue: id }))

test('the slider sorts its levels and shows how far the chosen one is', () => {
  const state = effortSliderState(options('max', 'low', 'custom', 'high'), 'max')
  expect(state.options.map(({ id }) => id)).toEqual(['low', 'high', 'max', 'custom'])
  expect(state).toMatchObject({
    selectedIndex: 2,
    segmentWidthPercent: 25,
    activeLeftPercent: 50,
    fillPercent: 75,
  })
  expect(effortSliderState([], 'max')).toMatchObject({
    segmentWidthPercent: 100,
    fillPercent: 0,
    color: '#4052b5',
  })
})

test.each([
  [4, 5, 'ArrowRight', 0],
  [0, 5, 'ArrowUp', 4],
  [9, 5, 'Enter', 4],
  [2, 5, 'Home', 0],
  [0, 0, 'End', -1],
])('from level %d of %d, %s leads to %d', (index, count, key, expected) => {
  expect(effortSliderIndexForKey(index, count, key)).toBe(expected)
})
