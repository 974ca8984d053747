import { AGENT_RUNTIME_REGISTRY } from '@quillmere/domain/build-registry'
import { buildCustomAgentModelOption } from '@quillmere/domain/custom-models'
import { expect, test } from 'vitest'
import { hasSelectableAgentModel } from './lookup.ts'
import {
  BOOTSTRAP_MANAGED_MODEL_CATALOG,
  buildManagedModelCatalogBootstrap,
  buildPageModelRegistry,
  mergeManagedModelCatalog,
} from './overlay.ts'

const mine = buildCustomAgentModelOption({
  id: 'mine',
  providerId: 'lab',
  providerLabel: 'Lab',
  label: 'Mine',
  standardModelId: 'gpt-5.5',
  upstreamModel: '',
  baseUrl: '',
  wireApi: 'chat',
  createdAt: '',
  updatedAt: '',
})
/** Returns a copy of the model catalog as the cloud sends it. The test can change the copy. */
const cloud = () => structuredClone(BOOTSTRAP_MANAGED_MODEL_CATALOG)
type Cloud = ReturnType<typeof cloud>
const models = (catalog: Cloud, provider = 0) => catalog.runtimes[0]!.providers[provider]!.models

test('the catalog of this build changes nothing', () => {
  const { registry, issues } = mergeManagedModelCatalog(cloud())
  expect(issues).toEqual([])
  expect(buildManagedModelCatalogBootstrap(registry)).toEqual(BOOTSTRAP_MANAGED_MODEL_CATALOG)
  const idsOf = ({ runtimes }: typeof registry) =>
    runtimes.map((runtime) => runtime.providers.map(({ id }) => id))
  expect(idsOf(registry)).toEqual(idsOf(AGENT_RUNTIME_REGISTRY))
})

test('the cloud renames, reprices, reroutes and withholds; it adds and releases nothing', () => {
  const catalog = cloud()
  const [zeva, , skyhope] = catalog.runtimes[0]!.providers
  zeva!.label = 'Zeva'
  skyhope!.availability = 'available'
  skyhope!.models[0]!.availability = 'available'
  skyhope!.models[1]!.availability = 'reserved'
  const [sol, image] = models(catalog)
  sol!.availability = 'unavailable'
  sol!.upstreamModelId = 'gpt-next'
  sol!.pricing = {
    kind: 'text-tokens',
    inputUsdPerMillion: 2,
    cachedInputUsdPerMillion: null,
    outputUsdPerMillion: 3,
  }
  sol!.imageGeneration = { status: 'unavailable', reason: 'Off for today.' }
  delete image!.endpointPath
  models(catalog).push({ ...sol!, id: 'new', availability: 'available' })
  catalog.runtimes[0]!.providers.push({ ...zeva!, id: 'new' })
  catalog.runtimes.push({ id: 'other', providers: [zeva!] })

  const given = structuredClone(catalog)
  const { registry, issues } = mergeManagedModelCatalog(catalog)
  expect(issues.map(({ code, path }) => `${code} ${path}`)).toEqual([
    'unknown-model codex/zevavaduvu/new',
    'unknown-provider codex/new',
    'unknown-runtime other',
  ])
  const [first, , third] = registry.runtimes[0]!.providers
  const own = AGENT_RUNTIME_REGISTRY.runtimes[0]!.providers[0]!.models[0]!
  expect(first).toMatchObject({ label: 'Zeva', transport: 'quillmere-gateway' })
  expect(first!.models[0]).toEqual({
    id: own.id,
    label: own.label,
    upstreamModelId: 'gpt-next',
    availability: 'unavailable',
    capabilities: ['agent'],
    parameters: own.parameters,
    defaultParameters: own.defaultParameters,
    pricingRevision: null,
    pricing: {
      kind: 'text-tokens',
      inputUsdPerMillion: 2,
      cachedInputUsdPerMillion: 0,
      outputUsdPerMillion: 3,
    },
    imageGeneration: { status: 'unavailable', reason: 'Off for today.' },
  })
  expect(first!.models[1]).not.toHaveProperty('endpointPath')
  expect(third).toMatchObject({
    availability: 'unavailable',
    models: [{ availability: 'unavailable' }, { availability: 'reserved' }, { availability: 'unavailable' }],
  })
  expect(catalog).toEqual(given)
  expect(mergeManagedModelCatalog(catalog).registry).toEqual(registry)
})

const changed = (change: (catalog: Cloud) => unknown) => {
  const catalog = cloud()
  change(catalog)
  return catalog
}

test.each<[string, unknown, string]>([
  ['nothing', null, 'invalid-catalog'],
  ['another version', { ...cloud(), schemaVersion: 1 }, 'invalid-catalog'],
  [
    'a model without its price revision',
    changed((catalog) => Reflect.deleteProperty(models(catalog)[0]!, 'pricingRevision')),
    'invalid-catalog',
  ],
  [
    'an agent model without its way to images',
    changed((catalog) => Reflect.deleteProperty(models(catalog)[0]!, 'imageGeneration')),
    'invalid-catalog',
  ],
  [
    'images from a provider that this build lacks',
    changed((catalog) => {
      models(catalog)[0]!.imageGeneration = {
        status: 'available',
        execution: 'provider-gateway',
        model: { providerId: 'gone', modelId: 'gone' },
      }
    }),
    'catalog-not-merged',
  ],
])('after a catalog with %s every choice is still there', (_, catalog, code) => {
  const { registry, issues } = buildPageModelRegistry([mine], catalog)
  expect(issues.map((issue) => issue.code)).toEqual([code])
  expect(registry.runtimes[0]!.providers.map(({ id }) => id)).toContain('custom-provider:lab')
  expect(hasSelectableAgentModel(registry)).toBe(true)
})

test('prices that are no record count as no prices', () => {
  for (const pricing of [null, 'free', [1]]) {
    const catalog = changed((value) => Object.assign(models(value)[0]!, { pricing }))
    const { registry, issues } = buildPageModelRegistry([], catalog)
    expect(issues).toEqual([])
    expect(registry.runtimes[0]!.providers[0]!.models[0]!.pricing).toBeUndefined()
  }
})

test("two models of the user's with one id leave the models of this build", () => {
  const { registry, issues } = buildPageModelRegistry([mine, mine], cloud())
  expect(registry).toBe(AGENT_RUNTIME_REGISTRY)
  expect(issues).toMatchObject([
    { code: 'invalid-custom-models', message: expect.stringContaining('custom:mine') },
  ])
})
