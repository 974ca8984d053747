/** Gives agents the tools of their user. Programs, downloads and settings are the user's, but logins are withheld. A
 * command works for an agent as in the user's terminal, unless it needs a login.
 *
 * An agent in its own home finds the tools through environment variables. With "Auto Permission", commands can't
 * write to any home folder, even those of the user's own Codex. Their downloads are saved in separate folders. */
import { mkdirSync } from 'node:fs'
import { delimiter, dirname, join } from 'node:path'
import { codexPhaseRootPath, quillmereUserHomePath } from '../../shell/home.ts'
import { shellEnvironment } from '../../workspace/shell-environment.ts'
import type { SessionRuntime } from '../session-records.ts'
import { isFolder } from './file-facts.ts'
import { holdsLogin, loginNames } from './logins.ts'
import { copyCargoSettings } from './user-settings.ts'

type Environment = NodeJS.ProcessEnv

// Variables of the user to pass on: those whose values are folders, and the ones in `passed`. Any other may be a
// secret.

const named = (...names: string[]) => new RegExp(`^(${names.join('|')})$`, 'i')

const passed = named(
  'TZ',
  'DOCKER_HOST',
  'COREPACK_.*',
  'GO(PROXY|SUMDB|PRIVATE|NOPROXY|NOSUMDB|NONOSUMDB)',
  '.*_(REGISTRY|REGISTRY_SERVER|INDEX_URL|DEFAULT_INDEX|MIRROR|DOWNLOAD_HOST|DIST_SERVER|UPDATE_ROOT)',
  'HOMEBREW_.*_(DOMAIN|REMOTE)',
  'FLUTTER_STORAGE_BASE_URL',
  'HF_ENDPOINT',
  'PUB_HOSTED_URL',
)

/** Variables to withhold although their values are folders. The folders contain logins or settings, or have nothing
 * to do with the tools of commands. */
const withheld = named(
  '.*CACHE.*',
  '.*(?<!PKG_)CONFIG.*',
  '(ANSIBLE_|BUNDLE_USER_|CARGO_|COMPOSER_|CURL_|GNUPG|GRADLE_USER_|MINIKUBE_|MYSQL_|PULUMI_)HOME',
  'DOCKER_CERT_PATH',
  // A shell would run the user's startup files from this folder, and get the variables that they export.
  'ZDOTDIR',
  '(CODEX|GIT|NPM|QUILLMERE)_.*',
  'PATH|PWD|OLDPWD|INIT_CWD|XDG_RUNTIME_DIR',
)

/** Variables that give access to the screen. With them a command can open windows, and do whatever the user's desktop
 * allows. */
const screen = ['DISPLAY', 'WAYLAND_DISPLAY', 'XAUTHORITY', 'XDG_RUNTIME_DIR']

// The user's folders for tools that would otherwise look in the agent's home, on Linux, macOS and Windows.

const installed: Record<string, [linux: string, macOS: string, windows: string]> = {
  ASDF_DATA_DIR: ['.asdf', '.asdf', ''],
  CYPRESS_CACHE_FOLDER: ['.cache/Cypress', 'Library/Caches/Cypress', 'AppData/Local/Cypress/Cache'],
  GOPATH: ['go', 'go', 'go'],
  PLAYWRIGHT_BROWSERS_PATH: [
    '.cache/ms-playwright',
    'Library/Caches/ms-playwright',
    'AppData/Local/ms-playwright',
  ],
  PUPPETEER_CACHE_DIR: ['.cache/puppeteer', '.cache/puppeteer', '.cache/puppeteer'],
  // On macOS, each Python version has its own folder below `Library/Python`, which is linked instead.
  PYTHONUSERBASE: ['.local', '', 'AppData/Roaming/Python'],
  RUSTUP_HOME: ['.rustup', '.rustup', '.rustup'],
  // Lets the agent install private packages that the user has installed before, without a login.
  npm_config_cache: ['.npm', '.npm', 'AppData/Local/npm-cache'],
}

// Folders for downloads with "Auto Permission": each variable gets its own subfolder of a writable folder.

const downloads: Record<string, string> = {
  XDG_CACHE_HOME: '',
  BUN_INSTALL_CACHE_DIR: 'bun',
  CCACHE_DIR: 'ccache',
  COREPACK_HOME: 'corepack',
  DENO_DIR: 'deno',
  GOCACHE: 'go-build',
  GOMODCACHE: 'go/pkg/mod',
  // Go saves the checksums of modules here, too.
  GOPATH: 'go',
  GRADLE_USER_HOME: 'gradle',
  MAVEN_USER_HOME: 'maven',
  PIP_CACHE_DIR: 'pip',
  POETRY_CACHE_DIR: 'poetry',
  PNPM_HOME: 'pnpm',
  PRE_COMMIT_HOME: 'pre-commit',
  UV_CACHE_DIR: 'uv',
  YARN_CACHE_FOLDER: 'yarn',
  YARN_GLOBAL_FOLDER: 'yarn-global',
  electron_config_cache: 'electron',
  npm_config_cache: 'npm',
}

/** Browsers are large, so agents use the user's. If there are none, an agent can download its own. */
const browsers = ['CYPRESS_CACHE_FOLDER', 'PLAYWRIGHT_BROWSERS_PATH', 'PUPPETEER_CACHE_DIR']

// Variables

/** Returns the variables through which the commands of an agent in its own home find the user's tools. */
export function toolVariables(): Environment {
  const all = Object.entries(shellEnvironment())
  const found = all.filter(([name, value = '']) => passes(name, value))
  return { ...Object.fromEntries(found), ...installedFolders() }
}

/** Returns the user's tool folders: the configured one or else the default one, if it exists. */
function installedFolders(): Environment {
  const environment = shellEnvironment()
  const system = ['linux', 'darwin', 'win32'].indexOf(process.platform)
  const found = Object.entries(installed).flatMap(([name, folders]) => {
    const folder = folders[system] && join(quillmereUserHomePath(), folders[system])
    const path = [environment[name], folder].find((path) => path && isFolder(path))
    return path ? [[name, path]] : []
  })
  return Object.fromEntries(found)
}

/** Returns the variables for access to the screen, for an agent with full access. */
export const screenVariables = (): Environment =>
  Object.fromEntries(Object.entries(shellEnvironment()).filter(([name]) => screen.includes(name)))

function passes(name: string, value: string): boolean {
  if (loginNames.test(name)) return false
  return passed.test(name) ? !holdsLogin(value) : !withheld.test(name) && namesFolders(value)
}

/** True if the value is a folder or a list of folders, as in PYTHONPATH. */
function namesFolders(value: string): boolean {
  const paths = value.split(delimiter).filter((path) => path && path !== '.')
  // Accept only local paths: on Windows, checking a folder of another machine may take long.
  return paths.every((path) => /^(\/|[a-z]:[\\/])/i.test(path)) && paths.some(isFolder)
}

// Downloads with "Auto Permission"

/** Returns the folders that commands may write to, besides their worktree. Their parent folders are read-only, so no
 * command can replace them with a link. We write nothing into them. */
export function downloadFolders(user: string): string[] {
  const root = codexPhaseRootPath(user)
  return [join(root, 'downloads'), join(root, 'cargo', 'registry'), join(root, 'cargo', 'git')]
}

/** Creates the folders for downloads, and returns the thread settings that make commands use them. The agent's own
 * process doesn't use them, because programs that it starts itself may write everywhere. */
export async function openDownloads(
  user: string,
  provider: SessionRuntime['provider'],
): Promise<Environment> {
  const [folder = '', registry = ''] = downloadFolders(user)
  for (const path of downloadFolders(user)) mkdirSync(path, { recursive: true })
  // Cargo keeps its settings beside its downloads.
  const cargo = dirname(registry)
  await copyCargoSettings(cargo)
  const found = installedFolders()
  const variables = {
    ...Object.fromEntries(
      Object.entries(downloads).map(([name, subfolder]) => [name, join(folder, subfolder)]),
    ),
    ...Object.fromEntries(browsers.map((name) => [name, found[name] ?? join(folder, name.toLowerCase())])),
    ...mavenDownloads(folder, provider),
    CARGO_HOME: cargo,
  }
  // Set the variables one by one, to keep others that the user's own Codex sets.
  const settings = Object.entries(variables).map(([name, value]) => [
    `shell_environment_policy.set.${name}`,
    value,
  ])
  return Object.fromEntries(settings)
}

/** Returns the options that set Maven's download folder. Maven has no variable for the folder, and splits options at
 * spaces. Only on Windows does it respect quotation marks. */
function mavenDownloads(folder: string, provider: SessionRuntime['provider']): Environment {
  const users = join(quillmereUserHomePath(), '.m2', 'repository')
  const plain = [`-Dmaven.repo.local=${join(folder, 'maven')}`, `-Dmaven.repo.local.tail=${users}`]
  const hasBlanks = /\s/.test(plain.join(''))
  if (hasBlanks && process.platform !== 'win32') return {}
  const options = hasBlanks ? plain.map((option) => `"${option}"`) : plain
  const own = provider === 'local-codex' ? shellEnvironment().MAVEN_OPTS : ''
  return { MAVEN_OPTS: [own, ...options].filter(Boolean).join(' ') }
}
