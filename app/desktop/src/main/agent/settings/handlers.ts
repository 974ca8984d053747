/** Handles the requests of the settings screen that concern agents and models. API keys are never logged. */
import type { LogLevel } from '@quillmere/domain/shell-records'
import type { Handlers } from '../../../bridge/contract.ts'
import { logMainEvent } from '../../shell/log.ts'
import {
  deleteCustomModel,
  deleteCustomModelProvider,
  deleteCustomProviderModel,
  listCustomModelProviders,
  listCustomModels,
  saveCustomModel,
  saveCustomModelProvider,
  saveCustomProviderModel,
} from './custom-models.ts'
import { getLocalCodexSettings, resetLocalCodexSettings, saveLocalCodexSettings } from './local-cli.ts'
import { testCustomModel, testLocalClaudeCodeSettings, testLocalCodexSettings } from './runtime-tests.ts'

const log = (level: LogLevel, event: string, details: object) =>
  logMainEvent(level, 'agent.ipc', event, details)

async function logged<Result>(event: string, work: Promise<Result>, details: (result: Result) => object) {
  const result = await work
  log('info', event, details(result))
  return result
}

async function tested<Result extends { ok: boolean; version?: string; error?: string }>(
  event: string,
  work: Promise<Result>,
) {
  const result = await work
  const { ok, version, error } = result
  log(ok ? 'info' : 'warn', `${event}_test_finished`, { ok, version, error })
  return result
}

const idOf = (id: string | { id: string } | undefined): string => (typeof id === 'object' ? id.id : id) ?? ''

export const settingsHandlers = {
  getLocalCodexSettings,
  saveLocalCodexSettings: (_, paths = {}) =>
    logged('local_codex_settings_saved', saveLocalCodexSettings(paths), ({ saved, configPath }) => ({
      hasCodexBinary: !!saved.codexBinary,
      hasAppServerBinary: !!saved.appServerBinary,
      hasCodexHome: !!saved.codexHome,
      hasClaudeBinary: !!saved.claudeBinary,
      configPath,
    })),
  resetLocalCodexSettings: () =>
    logged('local_codex_settings_reset', resetLocalCodexSettings(), ({ configPath }) => ({ configPath })),
  testLocalCodexSettings: (_, paths = {}) => tested('local_codex_settings', testLocalCodexSettings(paths)),
  testLocalClaudeCodeSettings: (_, paths = {}) =>
    tested('local_claude_code_settings', testLocalClaudeCodeSettings(paths)),

  listCustomModels,
  listCustomModelProviders,
  saveCustomModelProvider: (_, draft = {}) =>
    logged('custom_model_provider_saved', saveCustomModelProvider(draft), ({ length: count }) => ({ count })),
  deleteCustomModelProvider: (_, id) =>
    logged('custom_model_provider_deleted', deleteCustomModelProvider(idOf(id)), ({ length: count }) => ({
      id: idOf(id),
      count,
    })),
  saveCustomProviderModel: (_, draft = {}) =>
    logged('custom_provider_model_saved', saveCustomProviderModel(draft), ({ length: count }) => ({
      providerId: draft.providerId,
      count,
    })),
  deleteCustomProviderModel: (_, { providerId, modelId }) =>
    logged(
      'custom_provider_model_deleted',
      deleteCustomProviderModel(providerId, modelId),
      ({ length: count }) => ({ providerId, modelId, count }),
    ),
  saveCustomModel: (_, draft = {}) =>
    logged('custom_model_saved', saveCustomModel(draft), ({ length: count }) => ({ count })),
  deleteCustomModel: (_, id) =>
    logged('custom_model_deleted', deleteCustomModel(idOf(id)), ({ length: count }) => ({
      id: idOf(id),
      count,
    })),
  testCustomModel: (_, draft = {}) => tested('custom_model', testCustomModel(draft)),
} satisfies Partial<Handlers<'agent'>>
