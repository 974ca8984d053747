import {
  buildCustomAgentModelOption,
  type CustomModelConfig,
  type WithKeyMark,
} from '@quillmere/domain/custom-models'

import { createEffect, createMemo, createSignal } from 'solid-js'
import { getBridge } from '../lib/bridge.ts'
import { logRendererEvent, messageOf } from '../lib/log.ts'
import { BOOTSTRAP_MANAGED_MODEL_CATALOG, buildPageModelRegistry } from '../models/overlay.ts'

/** The agent models that the user may choose from: the build's, the cloud's say on them, and the user's own. */
export function createModels() {
  const [customModelItems, setCustomModelItems] = createSignal<WithKeyMark<CustomModelConfig>[]>([])
  const [managedModelCatalog, setManagedModelCatalog] = createSignal(BOOTSTRAP_MANAGED_MODEL_CATALOG)
  const customAgentModels = createMemo(() => customModelItems().map(buildCustomAgentModelOption))
  const merged = createMemo(() => buildPageModelRegistry(customAgentModels(), managedModelCatalog()))

  createEffect(() => {
    const { issues } = merged()
    if (issues.length) logRendererEvent('warn', 'models', 'registry_issues', { issues })
  })

  return {
    customModelItems,
    setCustomModelItems,
    setManagedModelCatalog,
    customAgentModels,
    agentRuntimeRegistry: () => merged().registry,
    /** A failure leaves the models that were known before. */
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
