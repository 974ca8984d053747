/** Records of the bridge's groups config, cloud, log, updates and attachments. */

export type ApiEnvironment = 'stage' | 'production'

export interface ApiRuntimeConfig {
  environment: ApiEnvironment
  /** Without a slash at its end. */
  baseUrl: string
  /** What decided the configuration. */
  source: 'custom-url' | 'runtime-env' | 'build-time' | 'default'
  knownBaseUrls: Record<ApiEnvironment, string>
}

/** A call of the page to the cloud that the main process sends. */
export interface CloudCall {
  method: string
  /** Below the base URL. */
  path: string
  headers: Record<string, string>
  body?: string
}

export type CloudResponse =
  | { outcome: 'answered'; status: number; statusText: string; body: string }
  /** Nothing of it has reached the cloud, so it can be sent another way. */
  | { outcome: 'not-sent' }
  /** The connection ended without an answer. The cloud may have done what was asked. */
  | { outcome: 'lost'; error: string }

export interface LocalPathsInfo {
  environment: ApiEnvironment
  homePath: string
  /** The folder offered for managed clones; it may not exist yet. */
  workspacesPath: string
  /** Where the cloud service on this machine leaves its e-mails; the real one sends them. */
  mailPath?: string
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

/** An image that the page holds and nobody has stored yet. */
export interface PastedImage {
  dataUrl: string
  mimeType: string
  name: string
  width?: number
  height?: number
  sizeBytes?: number
}

/** What the page sends to have an image stored. */
export interface ImageAttachmentInput extends PastedImage {
  userId: string
  /** For quick messages the conversation's id. */
  taskId: string
}

/** A stored image, as a message carries it. */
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
