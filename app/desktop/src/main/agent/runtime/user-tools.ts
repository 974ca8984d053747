/** What agents find of their user's tools. Programs, downloads and settings are the user's, logins are not: so a command
 * does for an agent what it does in the user's terminal, unless it needs a login.
 *
 * An agent in a home of ours is told of them here. With "Auto Permission" commands write into no home, which also holds
 * for the user's own Codex: so their downloads get folders of their own. */
import { mkdirSync } from 'node:fs'
import { delimiter, dirname, join } from 'node:path'
import { codexPhaseRootPath, quillmereUserHomePath } from '../../shell/home.ts'
import { shellEnvironment } from '../../workspace/shell-environment.ts'
import type { SessionRuntime } from '../session-records.ts'
import { isFolder } from './file-facts.ts'
import { holdsLogin, loginNames } from './logins.ts'
import { copyCargoSettings } from './user-settings.ts'

type Environment = NodeJS.ProcessEnv

// What passes of the user's variables: those that name folders, and these. Any other may be a secret.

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

/** Folders that hold logins or settings, and those that are not about the tools of commands. */
const withheld = named(
  '.*CACHE.*',
  '.*(?<!PKG_)CONFIG.*',
  '(ANSIBLE_|BUNDLE_USER_|CARGO_|COMPOSER_|CURL_|GNUPG|GRADLE_USER_|MINIKUBE_|MYSQL_|PULUMI_)HOME',
  'DOCKER_CERT_PATH',
  // A shell would read its user's start files from there, and what they export.
  'ZDOTDIR',
  '(CODEX|GIT|NPM|QUILLMERE)_.*',
  'PATH|PWD|OLDPWD|INIT_CWD|XDG_RUNTIME_DIR',
)

/** With these a command can show something, and do whatever the user's desktop lets it. */
const screen = ['DISPLAY', 'WAYLAND_DISPLAY', 'XAUTHORITY', 'XDG_RUNTIME_DIR']

// What is named: where tools look below the home that they are told. On Linux, macOS and Windows.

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
  // On macOS each version has a folder of its own below the linked one.
  PYTHONUSERBASE: ['.local', '', 'AppData/Roaming/Python'],
  RUSTUP_HOME: ['.rustup', '.rustup', '.rustup'],
  // Private packages that the user has installed come from there without a login.
  npm_config_cache: ['.npm', '.npm', 'AppData/Local/npm-cache'],
}

// What moves with "Auto Permission": each variable to a folder of its own below an open one.

const downloads: Record<string, string> = {
  XDG_CACHE_HOME: '',
  BUN_INSTALL_CACHE_DIR: 'bun',
  CCACHE_DIR: 'ccache',
  COREPACK_HOME: 'corepack',
  DENO_DIR: 'deno',
  GOCACHE: 'go-build',
  GOMODCACHE: 'go/pkg/mod',
  // Beside the modules it holds their checksums.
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

/** These are large. Who has none can get some. */
const browsers = ['CYPRESS_CACHE_FOLDER', 'PLAYWRIGHT_BROWSERS_PATH', 'PUPPETEER_CACHE_DIR']

// Variables

/** For an agent in a home of ours: what its commands find by the environment alone. */
export function toolVariables(): Environment {
  const all = Object.entries(shellEnvironment())
  const found = all.filter(([name, value = '']) => passes(name, value))
  return { ...Object.fromEntries(found), ...installedFolders() }
}

/** Where they are set to, or else lie by themselves. */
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

/** For one that may do everything. */
export const screenVariables = (): Environment =>
  Object.fromEntries(Object.entries(shellEnvironment()).filter(([name]) => screen.includes(name)))

function passes(name: string, value: string): boolean {
  if (loginNames.test(name)) return false
  return passed.test(name) ? !holdsLogin(value) : !withheld.test(name) && namesFolders(value)
}

/** One folder or a list, as in PYTHONPATH. */
function namesFolders(value: string): boolean {
  const paths = value.split(delimiter).filter((path) => path && path !== '.')
  // Whoever asks Windows for a folder of another machine may wait long.
  return paths.every((path) => /^(\/|[a-z]:[\\/])/i.test(path)) && paths.some(isFolder)
}

// Downloads with "Auto Permission"

/** The folders that commands may write to, besides their worktree. What lies around them is closed: so none of them can
 * become a link, and we write nothing into them. */
export function downloadFolders(user: string): string[] {
  const root = codexPhaseRootPath(user)
  return [join(root, 'downloads'), join(root, 'cargo', 'registry'), join(root, 'cargo', 'git')]
}

/** Makes the folders, and answers the settings of a thread that lead its commands there. The agent's own process does not
 * go there: what it starts itself may write everywhere. */
export async function openDownloads(
  user: string,
  provider: SessionRuntime['provider'],
): Promise<Environment> {
  const [folder = '', registry = ''] = downloadFolders(user)
  for (const path of downloadFolders(user)) mkdirSync(path, { recursive: true })
  // Cargo keeps settings beside its downloads.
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
  // One by one: the user's own Codex may set others.
  const settings = Object.entries(variables).map(([name, value]) => [
    `shell_environment_policy.set.${name}`,
    value,
  ])
  return Object.fromEntries(settings)
}

/** Maven takes no folder but as an option, and splits options at blanks. On Windows it heeds quotation marks. */
function mavenDownloads(folder: string, provider: SessionRuntime['provider']): Environment {
  const users = join(quillmereUserHomePath(), '.m2', 'repository')
  const plain = [`-Dmaven.repo.local=${join(folder, 'maven')}`, `-Dmaven.repo.local.tail=${users}`]
  const hasBlanks = /\s/.test(plain.join(''))
  if (hasBlanks && process.platform !== 'win32') return {}
  const options = hasBlanks ? plain.map((option) => `"${option}"`) : plain
  const own = provider === 'local-codex' ? shellEnvironment().MAVEN_OPTS : ''
  return { MAVEN_OPTS: [own, ...options].filter(Boolean).join(' ') }
}
