import { DEFAULT_AGENT_MODEL } from '@quillmere/domain/catalog'
import {
  buildCustomAgentModelOption,
  type CustomModelConfig,
  type WithKeyMark,
} from '@quillmere/domain/custom-models'
import { resolvePersistedAgentSelection } from '@quillmere/domain/selection'
import { createEffect, createMemo, createSignal } from 'solid-js'
import { getBridge } from '../lib/bridge.ts'
import { logRendererEvent, messageOf } from '../lib/log.ts'
import { DEFAULT_THINKING_LEVEL } from '../models/lookup.ts'
import { BOOTSTRAP_MANAGED_MODEL_CATALOG, buildPageModelRegistry } from '../models/overlay.ts'
import type { ModelChoice } from '../models/stored-choice.ts'

/** Manages the models that the user can choose: the built-in ones, updated by the cloud's model list, and custom
 * models that the user has added. */
export function createModels() {
  const [customModelItems, setCustomModelItems] = createSignal<WithKeyMark<CustomModelConfig>[]>([])
  const [managedModelCatalog, setManagedModelCatalog] = createSignal(BOOTSTRAP_MANAGED_MODEL_CATALOG)
  const customAgentModels = createMemo(() => customModelItems().map(buildCustomAgentModelOption))
  const merged = createMemo(() => buildPageModelRegistry(customAgentModels(), managedModelCatalog()))

  createEffect(() => {
    const { issues } = merged()
    if (issues.length) logRendererEvent('warn', 'models', 'registry_issues', { issues })
  })

  const known = createMemo(() => ({ customModels: customAgentModels(), registry: merged().registry }))
  return {
    known,
    setCustomModelItems,
    setManagedModelCatalog,
    agentRuntimeRegistry: () => merged().registry,
    /** Returns the model that the agent would use for a stored choice, or an error if that model is no longer
     * offered. Default values replace missing ones. */
    resolve: ({ selection, model, thinkingLevel }: ModelChoice) =>
      resolvePersistedAgentSelection({
        selection,
        model: model || DEFAULT_AGENT_MODEL,
        thinkingLevel: thinkingLevel || DEFAULT_THINKING_LEVEL,
        ...known(),
      }),
    /** Reloads the custom models. If that fails, the previous list stays. */
    async refreshCustomModels(): Promise<void> {
      try {
        const items = await getBridge()?.agent.listCustomModels()
        if (items) setCustomModelItems(items)
      } catch (error) {
        logRendererEvent('warn', 'settings.custom_models', 'list_failed', { error: messageOf(error) })
      }
    },
  }
}

export type Models = ReturnType<typeof createModels>
