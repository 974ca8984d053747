/** Defines the records for the bridge groups config, cloud, log, updates and attachments. */

export type ApiEnvironment = 'stage' | 'production'

export interface ApiRuntimeConfig {
  environment: ApiEnvironment
  /** The API's base URL without a trailing slash. */
  baseUrl: string
  /** Which setting determined the configuration. */
  source: 'custom-url' | 'runtime-env' | 'build-time' | 'default'
  knownBaseUrls: Record<ApiEnvironment, string>
}

/** A request of the page to the cloud, sent by the main process. */
export interface CloudCall {
  method: string
  /** Path below the base URL. */
  path: string
  headers: Record<string, string>
  body?: string
}

export type CloudResponse =
  | { outcome: 'answered'; status: number; statusText: string; body: string }
  /** No part of the request has reached the cloud, so the page can safely send it through the browser instead. */
  | { outcome: 'not-sent' }
  /** The connection ended without a response. The cloud may have processed the request. */
  | { outcome: 'lost'; error: string }

export interface LocalPathsInfo {
  environment: ApiEnvironment
  homePath: string
  /** The suggested folder for managed clones, the clones that Quillmere creates itself. It may not exist yet. */
  workspacesPath: string
}

export type LogLevel = 'debug' | 'info' | 'warn' | 'error'

export interface RendererLogEvent {
  level: LogLevel
  scope: string
  event: string
  details?: unknown
}

export interface UpdateState {
  status:
    | 'idle'
    | 'checking'
    | 'available'
    | 'not-available'
    | 'downloading'
    | 'downloaded'
    | 'installing'
    | 'error'
    | 'unsupported'
  currentVersion: string
  environment: ApiEnvironment
  checkedAt?: string
  availableVersion?: string
  releaseName?: string
  releaseNotes?: string
  progressPercent?: number
  error?: string
}

/** An image that only the page has. It isn't stored yet. */
export interface PastedImage {
  dataUrl: string
  mimeType: string
  name: string
  width?: number
  height?: number
  sizeBytes?: number
}

/** The request to store an image. */
export interface ImageAttachmentInput extends PastedImage {
  userId: string
  /** The id of the task. For quick messages, the id of the conversation. */
  taskId: string
}

/** A stored image, as part of a message. */
export interface ImageAttachment {
  id: string
  kind: 'image'
  mimeType: string
  name: string
  localPath: string
  width?: number
  height?: number
  sizeBytes: number
}

export type SaveImageResult = { ok: true; attachment: ImageAttachment } | { ok: false; error: string }
export type PickImageResult =
  | { ok: true; image: PastedImage }
  | { ok: false; cancelled: true }
  | { ok: false; cancelled?: false; error: string }
