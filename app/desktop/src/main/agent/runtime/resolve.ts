import { isLocalProvider } from '@quillmere/domain/agent-clients'
import { AGENT_RUNTIME_REGISTRY, buildAgentRuntimeRegistry } from '@quillmere/domain/build-registry'
import type { AgentModelOption } from '@quillmere/domain/catalog'
import {
  buildCustomAgentModelOption,
  type CustomModelConfig,
  customConfigIdFromAgentModelId,
  standardCustomModelById,
} from '@quillmere/domain/custom-models'
import type { AgentRuntimeRegistry } from '@quillmere/domain/registry'
import {
  type AgentSelection,
  type AgentSelectionResolution,
  agentRuntimeExecutionProvider,
  agentRuntimeRequestModelId,
  agentSelectionFingerprint,
  type PersistedAgentSelectionInput,
  resolvePersistedAgentSelection,
  resolveProviderModelImageGeneration,
} from '@quillmere/domain/selection'
import { rememberRedactionSecret } from '../../shell/redaction.ts'
import { terminalKnown } from '../../workspace/user-terminal.ts'
import { localClients } from '../clients/clients.ts'
import { tokenSignature } from '../service/session-key.ts'
import { readCustomModelSecret, readStoredCustomModels } from '../settings/custom-model-store.ts'
import type { SessionRuntime } from '../types.ts'
import { type AgentRuntimeConfig, agentRuntimeConfig } from './config.ts'

interface SessionRuntimeRequest {
  runtimeConfig?: AgentRuntimeConfig
  requestedModel: string
  requestedThinkingLevel?: string
  selection?: AgentSelection
  authToken?: string
  enableQuillmereTodo?: boolean
  /** Ends the wait for what the user's shell knows of their programs. */
  stopped?: AbortSignal
}

/** Finds out what a request's choice of model comes to. Fails with a readable sentence when the choice no longer
 * exists. Every road to an agent passes here, so the credentials are remembered for redaction here. */
export async function resolveCodexSessionRuntime(request: SessionRuntimeRequest): Promise<SessionRuntime> {
  const config = request.runtimeConfig ?? agentRuntimeConfig()
  const authToken = request.authToken?.trim() || undefined
  rememberRedactionSecret(authToken)
  const todoEnabled = !!request.enableQuillmereTodo && authToken !== undefined
  const customModels = readStoredCustomModels().map(buildCustomAgentModelOption)
  const registry = customModels.length > 0 ? buildAgentRuntimeRegistry(customModels) : AGENT_RUNTIME_REGISTRY
  const resolved = resolveChoice(registry, customModels, {
    selection: request.selection,
    model: request.requestedModel,
    thinkingLevel: request.requestedThinkingLevel,
  })

  const configId = customConfigIdFromAgentModelId(resolved.model.id)
  if (configId !== undefined) {
    const stored = await readCustomModelSecret(configId, resolved.provider.id)
    return stored
      ? customRuntimeFromConfig(stored, stored.apiKey ?? '', undefined, todoEnabled, resolved.selection)
      : missingCustomRuntime(registry, resolved, configId, todoEnabled)
  }

  const provider = agentRuntimeExecutionProvider(resolved)
  const common = runtimeOfChoice(registry, resolved)
  if (isLocalProvider(provider)) {
    await terminalKnown(request.stopped)
    return {
      ...common,
      provider,
      authTokenSignature: provider,
      quillmereTodoEnabled: todoEnabled,
      ...localClients[provider].locate(config.paths),
    }
  }
  return {
    ...common,
    provider,
    authToken,
    authTokenSignature: tokenSignature(authToken),
    quillmereTodoEnabled: false,
  }
}

/** The runtime of one custom model, saved or not. */
export function customRuntimeFromConfig(
  config: CustomModelConfig,
  apiKey: string,
  thinkingLevel?: string,
  quillmereTodoEnabled = false,
  selection?: AgentSelection,
): SessionRuntime {
  rememberRedactionSecret(apiKey)
  const option = buildCustomAgentModelOption(config)
  const registry = buildAgentRuntimeRegistry([option])
  const resolved = resolveChoice(registry, [option], { selection, model: option.id, thinkingLevel })
  return {
    ...runtimeOfChoice(registry, resolved),
    provider: 'custom',
    authTokenSignature: tokenSignature(apiKey),
    quillmereTodoEnabled,
    customConfigId: config.id,
    customBaseUrl: config.baseUrl,
    customApiKey: apiKey,
    customWireApi: config.wireApi,
  }
}

/** A model that was deleted a moment ago: the check before the start tells the user. */
function missingCustomRuntime(
  registry: AgentRuntimeRegistry,
  resolved: AgentSelectionResolution,
  customConfigId: string,
  quillmereTodoEnabled: boolean,
): SessionRuntime {
  const standard = standardCustomModelById()
  return {
    ...runtimeOfChoice(registry, resolved),
    provider: 'custom',
    model: standard.defaultUpstreamModel,
    thinkingLevel: standard.levels[0]?.upstreamThinkingLevel ?? 'high',
    authTokenSignature: '',
    quillmereTodoEnabled,
    customConfigId,
  }
}

function resolveChoice(
  registry: AgentRuntimeRegistry,
  customModels: AgentModelOption[],
  choice: PersistedAgentSelectionInput,
): AgentSelectionResolution {
  const result = resolvePersistedAgentSelection({ ...choice, customModels, registry })
  if (!result.ok) throw new Error(result.error.message)
  return result.resolved
}

function runtimeOfChoice(registry: AgentRuntimeRegistry, resolved: AgentSelectionResolution) {
  const { selection, adapterInput } = resolved
  const effort = adapterInput.upstreamParameters.effort ?? selection.parameters.effort ?? 'high'
  return {
    selection,
    selectionFingerprint: agentSelectionFingerprint(selection),
    runtimeId: selection.runtimeId,
    providerId: selection.providerId,
    imageGeneration: resolveProviderModelImageGeneration(registry, selection),
    model: agentRuntimeRequestModelId(resolved),
    displayModel: resolved.model.id,
    thinkingLevel: String(effort),
  }
}
