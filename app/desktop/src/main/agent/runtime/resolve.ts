import { AGENT_RUNTIME_REGISTRY, buildAgentRuntimeRegistry } from '@quillmere/domain/build-registry'
import {
  buildCustomAgentModelOption,
  type CustomModelConfig,
  customAgentModelId,
  customConfigIdFromAgentModelId,
  type WithApiKey,
} from '@quillmere/domain/custom-models'
import {
  type AgentSelection,
  agentRuntimeExecutionProvider,
  agentRuntimeRequestModelId,
  resolvePersistedAgentSelection,
  resolveProviderModelImageGeneration,
} from '@quillmere/domain/selection'
import { rememberRedactionSecret } from '../../shell/redaction.ts'
import { stopSignal } from '../../workspace/git/steps.ts'
import { shellEnvironmentReady } from '../../workspace/shell-environment.ts'
import { localClients } from '../clients/clients.ts'
import type { SessionRuntime } from '../session-records.ts'
import { readCustomModelSecret, readStoredCustomModels } from '../settings/custom-model-store.ts'
import { agentRuntimeConfig } from './config.ts'

interface ModelChoice {
  model?: string
  thinkingLevel?: string
  selection?: AgentSelection
}

/** Returns the runtime for the model chosen in a request: the agent program, the provider, the model and the
 * credentials. Rejects with a message for the user if the chosen model no longer exists. All agent requests pass
 * through here, so this is where their credentials are registered to be redacted from logs. */
export async function resolveCodexSessionRuntime(
  request: ModelChoice & { authToken?: string },
  { config = agentRuntimeConfig(), withTodo = false } = {},
): Promise<SessionRuntime> {
  const authToken = request.authToken?.trim() || undefined
  rememberRedactionSecret(authToken)
  const { model, thinkingLevel, selection } = request
  const choice = { model: model || config.model, thinkingLevel, selection }
  const runtime = resolveChoice(readStoredCustomModels(), choice)
  const { provider, providerId } = runtime
  if (provider === 'quillmere') return { ...runtime, authToken, quillmereTodoEnabled: false }
  const quillmereTodoEnabled = withTodo && authToken !== undefined
  if (provider === 'custom') {
    const id = customConfigIdFromAgentModelId(runtime.displayModel) ?? ''
    const stored = await readCustomModelSecret(id, providerId)
    // If the model was deleted a moment ago, the credentials are missing. The check before the agent's start reports
    // that.
    return { ...runtime, ...(stored && customFields(stored)), quillmereTodoEnabled }
  }
  await shellEnvironmentReady(stopSignal())
  return { ...runtime, quillmereTodoEnabled, ...localClients[provider].locate(config.paths) }
}

/** Returns the settings for running a custom model that may not be saved yet. Used to test the model on the
 * settings screen. */
export function customRuntimeFromConfig(
  config: WithApiKey<CustomModelConfig>,
  thinkingLevel?: string,
): SessionRuntime {
  const choice = { model: customAgentModelId(config.id), thinkingLevel }
  return { ...resolveChoice([config], choice), ...customFields(config), quillmereTodoEnabled: false }
}

function customFields({ id, baseUrl, wireApi, apiKey }: WithApiKey<CustomModelConfig>) {
  rememberRedactionSecret(apiKey)
  return { customConfigId: id, customBaseUrl: baseUrl, customApiKey: apiKey, customWireApi: wireApi }
}

function resolveChoice(models: CustomModelConfig[], choice: ModelChoice) {
  const customModels = models.map(buildCustomAgentModelOption)
  const registry = customModels.length > 0 ? buildAgentRuntimeRegistry(customModels) : AGENT_RUNTIME_REGISTRY
  const result = resolvePersistedAgentSelection({ ...choice, customModels, registry })
  if (!result.ok) throw new Error(result.error.message)
  const { resolved, selection } = result
  const effort = resolved.upstreamParameters.effort ?? selection.parameters.effort ?? 'high'
  return {
    provider: agentRuntimeExecutionProvider(resolved),
    providerId: selection.providerId,
    imageGeneration: resolveProviderModelImageGeneration(registry, selection),
    model: agentRuntimeRequestModelId(resolved),
    displayModel: resolved.model.id,
    thinkingLevel: String(effort),
  }
}
