import { createStaleGuard } from '@quillmere/domain/concurrency'
import type { CustomModelProvider, CustomProviderModel, WithKeyMark } from '@quillmere/domain/custom-models'
import {
  normalizeCustomBaseUrl,
  STANDARD_CUSTOM_MODEL_CATALOG,
  standardCustomModelById,
  type WireApi,
} from '@quillmere/domain/custom-models'
import { batch, createSignal } from 'solid-js'
import { t } from '../text/t.ts'
import { createNotices } from './actions.ts'
import { agentOperations } from './agent-operations.ts'
import { createDraft } from './draft.ts'
import type { SettingsDialogProps } from './sections.ts'

type Provider = WithKeyMark<CustomModelProvider>
const UNREAD: Provider[] = []
/** Used instead of an id while the form holds a new, unsaved provider. */
const NEW = ''
const SAVED_SHOWN_MS = 10_000

const modelOperations = () => agentOperations('Custom model settings are')
const providerOperations = () => agentOperations('Custom provider settings are')
const providerModelOperations = () => agentOperations('Custom provider model settings are')

/** State of the custom model settings: services that the user pays directly, and their models. There is one form for
 * providers and one for models, each for a saved or a new record. */
export function createCustomModels(props: SettingsDialogProps) {
  const reads = createNotices()
  const loading = reads.createAction()
  const notices = createNotices()
  /** Action for saving and deleting. */
  const changing = notices.createAction(SAVED_SHOWN_MS)
  const testing = notices.createAction()
  /** Form that shows the notice. */
  const [toldIn, setToldIn] = createSignal<'provider' | 'model'>('provider')

  const [providers, setProviders] = createSignal(UNREAD)
  /** Id of the selected provider. Until the user selects one, the first provider is shown. */
  const [chosenProvider, setChosenProvider] = createSignal<string>()
  const [chosenModel, setChosenModel] = createSignal<string>()
  const provider = () => {
    const chosen = chosenProvider()
    if (chosen === NEW) return undefined
    return providers().find(({ id }) => id === chosen) ?? providers()[0]
  }
  const model = () => provider()?.models.find(({ id }) => id === chosenModel())
  const providerForm = createDraft(() => providerFields(provider()))
  const modelForm = createDraft(() => modelFields(model()))

  const showModel = (id?: string) => {
    notices.clear()
    modelForm.reset()
    setChosenModel(id)
  }
  /** True if the user has edited or successfully tested the provider's form, so saving a model also saves the
   * provider. Selecting a standard model changes that form, too, but must not change the provider for its other
   * models. */
  let isProviderMeant = false
  const showProvider = (chosen?: string) =>
    batch(() => {
      isProviderMeant = false
      showModel()
      providerForm.reset()
      setChosenProvider(chosen)
    })

  /** Sets the list that a change returned, and ignores the response of a load started before. */
  const providerLists = createStaleGuard()
  const changeProviders = (list: Provider[]) => {
    providerLists.cancel()
    setProviders(list)
  }
  const modelLists = createStaleGuard()
  const refreshFlattenedCustomModels = async () => {
    const isNewest = modelLists.begin()
    const models = await modelOperations().listCustomModels()
    if (isNewest()) props.onCustomModelsChanged(models)
  }

  const load = () =>
    loading.run(async () => {
      const isNewest = providerLists.begin()
      const [list] = await Promise.all([
        providerOperations().listCustomModelProviders(),
        refreshFlattenedCustomModels(),
      ])
      if (isNewest()) setProviders(list)
      return undefined
    }, 'Failed to load custom models.')

  const storeProvider = async () => {
    const sending = providerForm.send()
    const id = provider()?.id
    const before = providers()
    const list = await providerOperations().saveCustomModelProvider({ id, ...sending.values })
    batch(() => {
      changeProviders(list)
      if (!sending.isStillShown()) return
      setChosenProvider(id ?? addedId(before, list))
      sending.markStored()
      isProviderMeant = providerForm.isChanged()
    })
  }
  const saveCustomProviderConfig = () =>
    changing.run(async () => {
      setToldIn('provider')
      await storeProvider()
      await refreshFlattenedCustomModels()
      return t('customModelSaved')
    }, 'Failed to save custom provider.')

  const saveCustomModelConfig = () =>
    changing.run(async () => {
      setToldIn('model')
      const owner = provider()
      if (!owner) throw new Error('Save a Model Provider before adding models.')
      const sending = modelForm.send()
      const id = model()?.id
      if (isProviderMeant && providerForm.isChanged()) await storeProvider()
      const list = await providerModelOperations().saveCustomProviderModel({
        providerId: owner.id,
        id,
        ...sending.values,
      })
      batch(() => {
        changeProviders(list)
        // After adding a model, the form stays in "new" mode, so that the next input does not overwrite the model just
        // added.
        if (id && sending.isStillShown()) sending.markStored()
      })
      await refreshFlattenedCustomModels()
      return t('customModelSaved')
    }, 'Failed to save custom model.')

  const deleteCustomProviderConfig = (id: string) =>
    changing.run(async () => {
      setToldIn('provider')
      const list = await providerOperations().deleteCustomModelProvider(id)
      batch(() => {
        if (provider()?.id === id) showProvider()
        changeProviders(list)
      })
      await refreshFlattenedCustomModels()
      return t('customModelDeleted')
    }, 'Failed to delete custom provider.')

  const deleteCustomModelConfig = (providerId: string, modelId: string) =>
    changing.run(async () => {
      setToldIn('model')
      const list = await providerModelOperations().deleteCustomProviderModel({ providerId, modelId })
      batch(() => {
        if (model()?.id === modelId) showModel()
        changeProviders(list)
      })
      await refreshFlattenedCustomModels()
      return t('customModelDeleted')
    }, 'Failed to delete custom model.')

  /** Tests the values in the forms, whether saved or not. */
  const testCustomModelConfig = () =>
    testing.run(async () => {
      setToldIn('model')
      const sending = modelForm.send()
      const { baseUrl, wireApi, apiKey } = providerForm.values()
      const result = await agentOperations('Custom model test is').testCustomModel({
        id: model()?.id,
        providerId: provider()?.id,
        ...sending.values,
        baseUrl,
        wireApi,
        apiKey,
      })
      // Ignore the result if another model is shown by now.
      if (!sending.isStillShown()) return
      if (!result.ok) throw new Error(result.error || t('customModelTestFailed'))
      isProviderMeant = true
      return t('customModelTestSucceeded')
    }, 'Failed to test custom model.')

  return {
    providers,
    /** True once the providers have been loaded. Before that, an empty list means nothing. */
    isKnown: () => providers() !== UNREAD,
    provider,
    model,
    providerForm,
    modelForm,
    typeProvider(fields: Partial<ProviderFields>): void {
      // Fix the selected provider, so that a list loaded later does not replace it while the user types.
      setChosenProvider(provider()?.id ?? NEW)
      isProviderMeant = true
      providerForm.type(fields)
    },
    normalizeBaseUrl(): void {
      const typed = providerForm.values().baseUrl
      const baseUrl = normalizeCustomBaseUrl(typed)
      if (baseUrl !== typed) providerForm.type({ baseUrl })
    },
    selectStandardCustomModel(id: string): void {
      const standard = standardCustomModelById(id)
      modelForm.type({
        standardModelId: standard.id,
        label: standard.label,
        upstreamModel: standard.defaultUpstreamModel,
      })
      providerForm.type({ wireApi: standard.wireApiDefault })
    },
    editCustomProvider: showProvider,
    newCustomProvider: () => showProvider(NEW),
    editCustomModel: showModel,
    newCustomModel: () => showModel(),
    loading: loading.busy,
    loadError: () => reads.notice()?.text ?? '',
    closeLoadError: reads.clear,
    noticeIn: (form: 'provider' | 'model') => (toldIn() === form ? notices.notice() : undefined),
    changing: changing.busy,
    testing: testing.busy,
    busy: () => changing.busy() || testing.busy(),
    load,
    saveCustomProviderConfig,
    saveCustomModelConfig,
    deleteCustomProviderConfig,
    deleteCustomModelConfig,
    testCustomModelConfig,
  }
}

export type CustomModels = ReturnType<typeof createCustomModels>

interface ProviderFields {
  label: string
  baseUrl: string
  wireApi: WireApi
  /** API key typed by the user. A stored key is never sent back to the page. */
  apiKey: string
}

const providerFields = (provider?: Provider): ProviderFields => ({
  label: provider?.label ?? '',
  baseUrl: provider?.baseUrl ?? '',
  wireApi: provider?.wireApi ?? STANDARD_CUSTOM_MODEL_CATALOG[0]!.wireApiDefault,
  apiKey: '',
})

function modelFields(model?: CustomProviderModel) {
  if (model) {
    const { standardModelId, label, upstreamModel } = model
    return { standardModelId, label, upstreamModel }
  }
  const standard = STANDARD_CUSTOM_MODEL_CATALOG[0]!
  return {
    standardModelId: standard.id,
    label: standard.label,
    upstreamModel: standard.defaultUpstreamModel,
  }
}

const addedId = (before: { id: string }[], after: { id: string }[]): string | undefined =>
  after.find(({ id }) => !before.some((known) => known.id === id))?.id
