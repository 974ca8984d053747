import type { AgentRuntime, AgentRuntimeRegistry, ModelParameter, ProviderModel } from './registry.ts'

interface AgentRuntimeRegistryIssue {
  code: string
  path: string
  message: string
}

export function parameterAcceptsValue(parameter: ModelParameter, value: unknown): boolean {
  switch (parameter.kind) {
    case 'enum':
      return parameter.options.some(({ id }) => id === value)
    case 'boolean':
      return typeof value === 'boolean'
    case 'string':
      return typeof value === 'string'
    default:
      return (
        typeof value === 'number' &&
        Number.isFinite(value) &&
        value >= (parameter.min ?? -Infinity) &&
        value <= (parameter.max ?? Infinity)
      )
  }
}

export function assertValidAgentRuntimeRegistry(registry: AgentRuntimeRegistry): void {
  const issues = validateAgentRuntimeRegistry(registry)
  if (issues.length === 0) return
  const lines = issues.map(({ code, path, message }) => `- [${code}] ${path}: ${message}`)
  throw new Error(['Invalid Agent Runtime registry:', ...lines].join('\n'))
}

/** Returns every problem of a registry, or an empty list if it is valid. */
export function validateAgentRuntimeRegistry(registry: AgentRuntimeRegistry): AgentRuntimeRegistryIssue[] {
  const issues: AgentRuntimeRegistryIssue[] = []
  const report = (code: string, path: string, message: string) => issues.push({ code, path, message })

  const runtimeIsNew = once()
  for (const runtime of registry.runtimes) {
    if (!runtimeIsNew(runtime.id))
      report('duplicate-runtime', runtime.id, `Runtime ${runtime.id} is duplicated.`)
    const providerIsNew = once()
    for (const provider of runtime.providers) {
      const path = `${runtime.id}/${provider.id}`
      if (!providerIsNew(provider.id))
        report('duplicate-provider', path, `Provider ${provider.id} is duplicated in runtime ${runtime.id}.`)
      const modelIsNew = once()
      for (const model of provider.models) {
        const modelPath = `${path}/${model.id}`
        if (!modelIsNew(model.id))
          report('duplicate-model', modelPath, `Model ${model.id} is duplicated in provider ${provider.id}.`)
        checkParameters(model, modelPath, report)
      }
    }
  }
  for (const runtime of registry.runtimes)
    for (const provider of runtime.providers)
      for (const model of provider.models)
        if (model.capabilities.includes('agent'))
          checkImageGeneration(runtime, model, `${runtime.id}/${provider.id}/${model.id}`, report)
  return issues
}

type Report = (code: string, path: string, message: string) => void

/** Returns a function that returns true the first time it gets an id. */
function once() {
  const seen = new Set<string>()
  return (id: string) => seen.size < seen.add(id).size
}

function checkParameters(model: ProviderModel, modelPath: string, report: Report) {
  const { parameters, defaultParameters } = model
  const parameterIsNew = once()
  for (const parameter of parameters) {
    const { id } = parameter
    const path = `${modelPath}/parameters/${id}`
    if (!parameterIsNew(id)) report('duplicate-parameter', path, `Parameter ${id} is duplicated.`)
    if (!Object.hasOwn(defaultParameters, id)) {
      if (parameter.required)
        report('missing-default-parameter', path, `Required parameter ${id} has no default value.`)
    } else if (!parameterAcceptsValue(parameter, defaultParameters[id]))
      report('invalid-default-parameter', path, `Default value for ${id} is invalid.`)
    if (parameter.kind !== 'enum') continue
    const optionIsNew = once()
    for (const option of parameter.options)
      if (!optionIsNew(option.id))
        report('duplicate-parameter-option', `${path}/${option.id}`, `Option ${option.id} is duplicated.`)
  }
  for (const key of Object.keys(defaultParameters))
    if (!parameters.some(({ id }) => id === key))
      report(
        'unknown-default-parameter',
        `${modelPath}/parameters/${key}`,
        `Default value references unknown parameter ${key}.`,
      )
}

function checkImageGeneration(runtime: AgentRuntime, model: ProviderModel, path: string, report: Report) {
  const policy = model.imageGeneration
  if (!policy)
    return report(
      'missing-image-generation-policy',
      path,
      'Agent ProviderModel must declare image generation availability.',
    )
  if (policy.status === 'unavailable') {
    if (!policy.reason.trim())
      report('invalid-image-generation-reason', path, 'Unavailable image generation must include a reason.')
    return
  }
  const { providerId, modelId } = policy.model
  const provider = runtime.providers.find(({ id }) => id === providerId)
  if (!provider)
    return report(
      'missing-image-provider',
      path,
      `Image provider ${providerId} does not exist in runtime ${runtime.id}.`,
    )
  const image = provider.models.find(({ id }) => id === modelId)
  if (!image)
    return report('missing-image-model', path, `Image model ${providerId}/${modelId} does not exist.`)
  if (!image.capabilities.includes('image-generation'))
    report(
      'invalid-image-model-capability',
      path,
      `Referenced model ${providerId}/${modelId} cannot generate images.`,
    )
}
