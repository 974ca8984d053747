import { deepFreeze } from './freeze.ts'

interface AgentClientRow {
  label: string
  adapterId: string
  /** The image model that comes with the client, or nothing. */
  imageModel: { id: string; label: string; upstreamModelId: string; endpointPath: string } | undefined
  /** Its conversations go on with another model or effort. */
  canSwitchModel: boolean
  /** What the user may set of an installation of their own, each with the variable that holds it. */
  paths: Record<string, string>
}

/** The agent programs that may run a turn. A new one begins with a row here: the compiler names every place that has to
 * know more of it. */
export const AGENT_CLIENTS = deepFreeze({
  codex: {
    label: 'Codex',
    adapterId: 'codex-app-server',
    imageModel: {
      id: 'codex-image-generation',
      label: 'Codex Image Generation',
      upstreamModelId: 'image2',
      endpointPath: 'app-server:image_generation',
    },
    canSwitchModel: false,
    paths: {
      codexBinary: 'QUILLMERE_LOCAL_CODEX_BINARY',
      /** Started as the app-server when it is another program than the CLI. */
      appServerBinary: 'QUILLMERE_LOCAL_CODEX_APP_SERVER_BINARY',
      codexHome: 'QUILLMERE_LOCAL_CODEX_HOME',
    },
  },
  'claude-code': {
    label: 'Claude Code',
    adapterId: 'claude-code-cli',
    imageModel: undefined,
    canSwitchModel: true,
    paths: { claudeBinary: 'QUILLMERE_LOCAL_CLAUDE_BINARY' },
  },
} satisfies Record<string, AgentClientRow>)

export type AgentRuntimeId = keyof typeof AGENT_CLIENTS
export type AgentAdapterId = (typeof AGENT_CLIENTS)[AgentRuntimeId]['adapterId']

type NamesOf<Paths> = Paths extends unknown ? keyof Paths : never
type LocalPathName = NamesOf<(typeof AGENT_CLIENTS)[AgentRuntimeId]['paths']>
/** Where the user's own agent programs are. */
export type LocalRuntimePaths = Record<LocalPathName, string>
export const LOCAL_PATH_VARIABLES: Readonly<LocalRuntimePaths> = Object.assign(
  {},
  ...Object.values(AGENT_CLIENTS).map(({ paths }) => paths),
)
/** Empty texts where nothing is read. */
export const forEachLocalPath = (read: (name: LocalPathName) => string | undefined): LocalRuntimePaths =>
  Object.assign(
    {},
    ...Object.keys(LOCAL_PATH_VARIABLES).map((name) => ({ [name]: read(name as LocalPathName) ?? '' })),
  )

/** A client that the user has installed, with the user's own account behind it. */
export type LocalProviderId = `local-${AgentRuntimeId}`

export const AGENT_RUNTIME_IDS = Object.keys(AGENT_CLIENTS) as AgentRuntimeId[]

export const isAgentRuntimeId = (value: unknown): value is AgentRuntimeId =>
  (AGENT_RUNTIME_IDS as unknown[]).includes(value)

/** The client behind a provider of the user's own, nothing for all other providers. */
export const localRuntimeOf = (provider: string): AgentRuntimeId | undefined =>
  AGENT_RUNTIME_IDS.find((id) => provider === `local-${id}`)

export const isLocalProvider = (provider: string): provider is LocalProviderId =>
  localRuntimeOf(provider) !== undefined
