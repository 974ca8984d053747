/** Defines the types of the agent settings: the paths of the user's own agent programs and the models that the user
 * adds. */
import type { LocalRuntimePaths } from './agent-clients.ts'
import type { WireApi } from './custom-models.ts'

/** Paths to save, or to test before they are saved. An empty or missing path counts as not set. */
export type LocalRuntimeOverrides = Partial<LocalRuntimePaths>

export interface LocalCodexSettingsInfo {
  /** The file that keeps the saved paths. */
  configPath: string
  /** The saved paths. A path that isn't saved is an empty string. */
  saved: LocalRuntimePaths
  /** The paths that are found without any setting. */
  defaults: LocalRuntimePaths
  /** The paths and commands that agents are started with. */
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
  /** Id of the stored provider. Absent for a new one. */
  id?: string
  label?: string
  baseUrl?: string
  wireApi?: WireApi
  /** An empty string keeps the stored key. */
  apiKey?: string
}

export interface CustomProviderModelDraft {
  providerId?: string
  /** Id of the stored model. Absent for a new one. */
  id?: string
  label?: string
  standardModelId?: string
  upstreamModel?: string
}

export type CustomModelDraft = CustomProviderModelDraft &
  Pick<CustomProviderDraft, 'baseUrl' | 'wireApi' | 'apiKey'>

export interface CustomModelTestResult {
  ok: boolean
  message?: string
  error?: string
}
