import { AGENT_RUNTIME_REGISTRY } from '@quillmere/domain/build-registry'
import type { AuthSession } from '@quillmere/domain/cloud-records'
import type { CustomModelProvider, WithKeyMark } from '@quillmere/domain/custom-models'
import { createSignal } from 'solid-js'
import { expect, test, vi } from 'vitest'
import { useCloud } from '../lib/testing/signed-in.ts'
import { createCustomModels } from './custom-models.ts'
import { createLocalModels } from './local-models.ts'
import { createPasswordChange } from './password.ts'
import { createProfile } from './profile.ts'
import type { SettingsDialogProps } from './sections.ts'
import { createUsage } from './usage.ts'

const kit = useCloud()

/** Creates one section of the settings for a signed-in user. Records everything that the section reports to the
 * page. */
function open<Section extends object>(ann: AuthSession, make: (props: SettingsDialogProps) => Section) {
  const told: unknown[] = []
  const [session, setSession] = createSignal(ann)
  const props: SettingsDialogProps = {
    open: true,
    get session() {
      return session()
    },
    modelRegistry: AGENT_RUNTIME_REGISTRY,
    onBillingSummaryUpdated: (summary) => told.push(summary.billing.balanceUsdCents),
    onSessionUpdated: (next) => {
      told.push(next.user.displayName)
      setSession(next)
    },
    onCustomModelsChanged: (models) => told.push(models),
    onClose: () => {},
  }
  return Object.assign(
    kit.open(ann, () => make(props)),
    { told, session },
  )
}

/** Returns a function for a fake operation, whose promise stays pending until the test calls `give`. */
function later<Value>() {
  let give!: (value: Value) => void
  const answer = new Promise<Value>((resolve) => {
    give = resolve
  })
  return { ask: () => answer, give }
}

const offer = (operations: object) => Object.assign(kit.main.bridge, { agent: operations })

test('a name that is saved while the password changes keeps the new session', async () => {
  const ann = kit.person('ann')
  await kit.main.bridge.session.save(ann, null)
  const { password, profile, session } = open(ann, (props) => ({
    profile: createProfile(props),
    password: createPasswordChange(props),
  }))
  await password.requestPasswordCode()
  const held = kit.cloud.hold('PATCH /me')
  profile.form.type({ displayName: ' New Name ' })
  const saving = profile.saveBasicSettings()
  await held.arrived
  const code = kit.cloud.emailCode(ann.user.email, 'reset_password')!
  password.setForm({ code, password: 'another one ', confirmation: 'another one' })
  await password.submitPasswordChange()
  expect(password.notice()?.text).toBe('Password confirmation does not match.')
  expect(password.form.code).toBe(code)
  held.release()
  await saving
  password.setForm({ confirmation: 'another one ' })
  await password.submitPasswordChange()
  expect(password.notice()?.text).toBe('Password updated.')
  expect(password.form.password).toBe('')
  const { token } = session().session
  expect(token).not.toBe(ann.session.token)
  expect(session().user.displayName).toBe('New Name')
  expect((await kit.main.bridge.session.read())?.session.token).toBe(token)
})

test('a balance that cannot be read again stays as it was, and the user hears of it', async () => {
  const ann = kit.person('ann')
  kit.cloud.setBalance(ann.user.email, 1234)
  const usage = open(ann, createUsage)
  await vi.waitUntil(() => usage.isKnown())
  kit.cloud.answer('GET /me/usage', { status: 500, body: { error: { message: 'Out of order.' } } })
  await expect(usage.refreshUsage()).rejects.toThrow('Out of order.')
  expect([usage.summary().billing.balanceUsdCents, usage.error(), usage.told]).toEqual([
    1234,
    'Out of order.',
    [1234],
  ])
})

const provider = (id: string, ...models: string[]): WithKeyMark<CustomModelProvider> => ({
  id,
  label: id,
  runtimeId: 'codex',
  baseUrl: `https://${id}.example/v1`,
  wireApi: 'responses',
  hasApiKey: true,
  createdAt: '',
  updatedAt: '',
  models: models.map((id) => ({
    id,
    label: id,
    standardModelId: 'gpt-5.4',
    upstreamModel: id,
    createdAt: '',
    updatedAt: '',
  })),
})

test('no list that arrives late replaces a newer one, or what the user types', async () => {
  const first = later<unknown>()
  const save = vi.fn(async () => [provider('new'), provider('old')])
  offer({
    listCustomModels: async () => [],
    listCustomModelProviders: first.ask,
    saveCustomModelProvider: save,
  })
  const models = open(kit.person(), createCustomModels)
  const loading = models.load()
  models.typeProvider({ label: 'new', apiKey: 'k' })
  await models.saveCustomProviderConfig()
  models.typeProvider({ label: 'renamed' })
  first.give([provider('old')])
  await loading
  expect(models.providers().map(({ id }) => id)).toEqual(['new', 'old'])
  expect(save).toHaveBeenCalledWith(expect.objectContaining({ id: undefined, label: 'new', apiKey: 'k' }))
  expect(models.provider()?.id).toBe('new')
  expect(models.providerForm.values()).toMatchObject({ label: 'renamed', apiKey: '' })
})

test('a new model changes neither its provider nor a model that was added before', async () => {
  const saveProvider = vi.fn()
  const save = vi.fn(async () => [provider('a', 'one', 'zero'), provider('b')])
  offer({
    listCustomModels: async () => [],
    listCustomModelProviders: async () => [provider('a', 'zero'), provider('b')],
    saveCustomModelProvider: saveProvider,
    saveCustomProviderModel: save,
    deleteCustomModelProvider: async () => [provider('b')],
  })
  const models = open(kit.person(), createCustomModels)
  await models.load()
  models.selectStandardCustomModel('kimi-k2.7')
  expect(models.modelForm.values()).toEqual({
    standardModelId: 'kimi-k2.7',
    label: 'Kimi K2.7',
    upstreamModel: 'kimi-k2.7',
  })
  await models.saveCustomModelConfig()
  await models.saveCustomModelConfig()
  expect(save.mock.calls.map(([draft]: unknown[]) => (draft as { id?: string }).id)).toEqual([
    undefined,
    undefined,
  ])
  expect(saveProvider).not.toHaveBeenCalled()
  await models.deleteCustomProviderConfig('a')
  expect([models.provider()?.id, models.model()]).toEqual(['b', undefined])
})

test('a key that was tried out is saved with the model', async () => {
  const saveProvider = vi.fn(async (_draft: object) => [provider('a', 'zero')])
  offer({
    listCustomModels: async () => [],
    listCustomModelProviders: async () => [provider('a', 'zero')],
    saveCustomModelProvider: saveProvider,
    saveCustomProviderModel: async () => [provider('a', 'zero')],
    testCustomModel: async () => ({ ok: true }),
  })
  const models = open(kit.person(), createCustomModels)
  await models.load()
  models.editCustomModel('zero')
  models.typeProvider({ apiKey: 'right' })
  await models.saveCustomModelConfig()
  expect(saveProvider).toHaveBeenLastCalledWith(expect.objectContaining({ id: 'a', apiKey: 'right' }))
  expect(models.providerForm.values().apiKey).toBe('')

  models.selectStandardCustomModel('kimi-k2.7')
  await models.testCustomModelConfig()
  await models.saveCustomModelConfig()
  expect(saveProvider).toHaveBeenLastCalledWith(expect.objectContaining({ wireApi: 'chat', apiKey: '' }))
  expect(saveProvider).toHaveBeenCalledTimes(2)
})

test('a path that was only found is tried as it is shown, but not stored with the others', async () => {
  const defaults = { codexBinary: '/found/codex', appServerBinary: '/found/codex', codexHome: '/home/.codex' }
  const info = { saved: { codexBinary: '/old/codex', claudeBinary: '/my/claude' }, defaults }
  const saveLocalCodexSettings = vi.fn(async () => info)
  const testLocalCodexSettings = vi.fn(async () => ({ ok: true, settings: info }))
  offer({ getLocalCodexSettings: async () => info, saveLocalCodexSettings, testLocalCodexSettings })
  const local = open(kit.person(), createLocalModels)
  await local.load()
  for (const [codexBinary, tested] of [
    ['/found/codex', '/found/codex'],
    ['', '/found/codex'],
    ['/my/codex', '/my/codex'],
  ]) {
    local.form.type({ codexBinary })
    await local.testLocalCodexConfig()
    const programs = { codexBinary: tested, appServerBinary: tested, claudeBinary: '/my/claude' }
    expect(testLocalCodexSettings).toHaveBeenLastCalledWith({ ...defaults, ...programs })
  }
  await local.saveLocalCodexConfig()
  expect(saveLocalCodexSettings).toHaveBeenCalledWith({
    codexBinary: '/my/codex',
    appServerBinary: '',
    codexHome: '',
    claudeBinary: '/my/claude',
  })
})

test('a test of one agent program does not speak on the page of the other, nor hide newer settings', async () => {
  const paths = { codexBinary: '/found/codex', appServerBinary: '', codexHome: '', claudeBinary: '' }
  const info = (codexBinary: string) => ({ saved: { ...paths, codexBinary }, defaults: paths })
  const result = later<unknown>()
  offer({
    getLocalCodexSettings: async () => info(''),
    testLocalCodexSettings: result.ask,
  })
  const local = open(kit.person(), createLocalModels)
  await local.load()
  expect(local.form.values().codexBinary).toBe('/found/codex')
  local.form.type({ codexBinary: '/my/codex' })
  const testing = local.testLocalCodexConfig()
  local.setTab('claude-code')
  // Load the settings again, which is what happens when the user closes and reopens the dialog.
  await local.load()
  result.give({ ok: true, version: '1.2', settings: info('/my/codex') })
  await testing
  expect(local.notice()).toBeUndefined()
  expect(local.form.values().codexBinary).toBe('/found/codex')
  local.setTab('codex')
  expect(local.notice()?.text).toBe('Local model test succeeded. Runtime: 1.2')
})
