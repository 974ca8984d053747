/** What the settings of agents are made of: where the user's own agent programs are, and the models that the user
 * adds. */
import type { LocalRuntimePaths } from './agent-clients.ts'
import type { WireApi } from './custom-models.ts'

/** Paths to save, or to try out before they are saved. Empty and missing ones count as not set. */
export type LocalRuntimeOverrides = Partial<LocalRuntimePaths>

export interface LocalCodexSettingsInfo {
  /** The file that keeps the saved paths. */
  configPath: string
  /** Empty texts where nothing is saved. */
  saved: LocalRuntimePaths
  /** What is found without any setting. */
  defaults: LocalRuntimePaths
  /** What agents are started with. */
  effective: LocalRuntimePaths & {
    appServerArgs: string[]
    appServerCommand: string
    claudeCommand: string
  }
}

export interface LocalRuntimeTestResult {
  ok: boolean
  version?: string
  message?: string
  settings: LocalCodexSettingsInfo
  error?: string
}

export interface CustomProviderDraft {
  /** Absent for a new provider. */
  id?: string
  label?: string
  baseUrl?: string
  wireApi?: WireApi
  /** Empty keeps the stored key. */
  apiKey?: string
}

export interface CustomProviderModelDraft {
  providerId?: string
  /** Absent for a new model. */
  id?: string
  label?: string
  standardModelId?: string
  upstreamModel?: string
}

/** A model together with its provider's fields. */
export type CustomModelDraft = CustomProviderModelDraft &
  Pick<CustomProviderDraft, 'baseUrl' | 'wireApi' | 'apiKey'>

export interface CustomModelTestResult {
  ok: boolean
  message?: string
  error?: string
}
