/** What agents find of their user's tools. Programs, downloads and settings are the user's, logins are not: so a command
 * does for an agent what it does in the user's terminal, unless it needs a login.
 *
 * An agent in a home of ours is told of them here. With "Auto Permission" commands write into no home, which also holds
 * for the user's own Codex: so their downloads get folders of their own. */
import { existsSync, mkdirSync, readFileSync, realpathSync } from 'node:fs'
import { delimiter, dirname, join } from 'node:path'
import { redactSecrets } from '@quillmere/domain/secrets'
import { parse, stringify } from 'smol-toml'
import { codexPhaseRootPath, expandHome, quillmereUserHomePath } from '../../shell/home.ts'
import { logMainEvent } from '../../shell/log.ts'
import { writeFileSafely } from '../../shell/write-file.ts'
import { runGit } from '../../workspace/git/run.ts'
import { terminalEnvironment } from '../../workspace/user-terminal.ts'
import type { SessionRuntime } from '../session-records.ts'
import { isFolder } from './file-facts.ts'
import { agentFolders, bridgeUserFolder } from './homes.ts'

type Environment = NodeJS.ProcessEnv

// What is a login

const loginNames =
  /auth(?!or)|token|passw|secret|credential|username|(^|\W)(email|otp|client-cert|certfile|key(file)?)\W*$/i

const holdsLogin = (text: string): boolean =>
  redactSecrets(text) !== text || loginValues.some((pattern) => pattern.test(text))

const loginValues = [
  // ann:word@proxy
  /[^\s:/"']+:[^\s@/"']+@/,
  // Some services put a token into the path or after it.
  /https?:\/\/\S*\/(?=\w*[a-z])(?=\w*\d)\w{16,}\b/i,
  /[?&]\w*(token|key|secret)\w*=/i,
  // Of npm it is half a login. Others name the company's own authority so.
  /^cert\s*=\s*"?-----BEGIN/,
]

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

/** Tools that take no variable find these in the agent's home. */
const linked = ['.docker/cli-plugins', '.docker/contexts/meta', '.local/lib', 'Library/Python']

// What is copied: settings, without their logins, to the same places in the agent's home.

const settings: [file: string, copy: (text: string, agents: string) => string][] = [
  ['.npmrc', npmSettings],
  ['.yarnrc', withoutLogins],
  ['.config/pip/pip.conf', withoutLogins],
  ['.pip/pip.conf', withoutLogins],
  ['Library/Application Support/pip/pip.conf', withoutLogins],
  ['AppData/Roaming/pip/pip.ini', withoutLogins],
  ['.config/go/env', withoutLogins],
  ['Library/Application Support/go/env', withoutLogins],
  ['AppData/Roaming/go/env', withoutLogins],
  ['.cargo/config.toml', cargoDownloads],
  ['.docker/config.json', dockerChoices],
]

/** Of the settings of Git. Others would sign or publish in the user's name, or run programs of the user's. */
const gitSettings =
  /^(user[.](name|email)|https?[.](.*[.])?(proxy|sslcainfo)|url[.].*[.](push)?insteadof|filter[.]lfs[.].*|safe[.]directory|core[.](autocrlf|excludesfile))$/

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
  const all = Object.entries(terminalEnvironment())
  const found = all.filter(([name, value = '']) => passes(name, value))
  return { ...Object.fromEntries(found), ...installedFolders() }
}

/** Where they are set to, or else lie by themselves. */
function installedFolders(): Environment {
  const terminal = terminalEnvironment()
  const system = ['linux', 'darwin', 'win32'].indexOf(process.platform)
  const found = Object.entries(installed).flatMap(([name, folders]) => {
    const folder = folders[system] && join(quillmereUserHomePath(), folders[system])
    const path = [terminal[name], folder].find((path) => path && isFolder(path))
    return path ? [[name, path]] : []
  })
  return Object.fromEntries(found)
}

/** For one that may do everything. */
export const screenVariables = (): Environment =>
  Object.fromEntries(Object.entries(terminalEnvironment()).filter(([name]) => screen.includes(name)))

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

// Settings

/** Brings the settings in an agent's home up to date with its user's. Those of Git may depend on the folder. */
export async function furnishHome(user: string, cwd: string): Promise<void> {
  const { HOME: home, APPDATA, XDG_CONFIG_HOME } = agentFolders(user)
  for (const name of linked) bridgeUserFolder(home, name)
  // Programs do not agree on where the folders of a home are told.
  const places = (file: string) => [
    join(home, file),
    ...(file.startsWith('.config/') ? [join(XDG_CONFIG_HOME, file.slice('.config/'.length))] : []),
    ...(file.startsWith('AppData/Roaming/') ? [join(APPDATA, file.slice('AppData/Roaming/'.length))] : []),
  ]
  await Promise.all([
    ...settings.flatMap(([file, copy]) => places(file).map((place) => copySettings(file, place, copy))),
    copyGitSettings(cwd, join(home, '.gitconfig')),
  ])
}

async function copySettings(file: string, place: string, copy: (text: string, agents: string) => string) {
  const source = join(quillmereUserHomePath(), file)
  await keepCopy(place, (agents) => {
    if (!existsSync(source)) return agents.startsWith(copyMark) ? copy('', agents) : agents
    // An agent in need of them may have linked the whole folder.
    const isLinked = existsSync(place) && realpathSync(dirname(place)) === realpathSync(dirname(source))
    return isLinked ? agents : copy(readFileSync(source, 'utf8'), agents)
  })
}

/** Begins a copy, which has to go when its user has deleted the settings. A file without it the agent has made itself. */
const copyMark = '# Settings of your user. What you change here is lost.\n'

/** A tool without its settings is no reason to stop a turn. */
async function keepCopy(place: string, make: (current: string) => string | Promise<string>): Promise<void> {
  try {
    const current = existsSync(place) ? readFileSync(place, 'utf8') : ''
    const text = await make(current)
    if (text !== current) await writeFileSafely(place, text, { mode: 0o600, outlivesCrash: false })
  } catch (error) {
    // The message of a parser shows the lines around a mistake, and what stands in them.
    const { name, code } = error as NodeJS.ErrnoException
    logMainEvent('warn', 'codex.bridge', 'tool_settings_not_copied', { place, name, code })
  }
}

/** Lines with a name and a value. A value goes on in lines that begin with a blank. */
const entriesOf = (text: string): string[] => text.split(/\n(?=\S)/).map((entry) => entry.trimEnd())

const isLogin = (entry: string): boolean => loginNames.test(entry.split('=')[0]!) || holdsLogin(entry)

function withoutLogins(text: string): string {
  const kept = entriesOf(text).filter((entry) => !isLogin(entry))
  const inHome = kept.map((entry) => entry.replace(/(?<==\s*)(~|\$\{HOME\})(?=[\\/])/, quillmereUserHomePath))
  return `${copyMark}${inHome.join('\n')}\n`
}

/** Here a blank begins no further line of a value. Logins that were made for the agent itself stay. */
function npmSettings(text: string, agents: string): string {
  const logins = entriesOf(agents).filter(isLogin)
  return withoutLogins(text.replace(/^[ \t]+/gm, '')) + logins.map((entry) => `${entry}\n`).join('')
}

/** How Cargo gets its packages. All else it finds on its way up from the worktree, and lists that it finds twice it
 * joins. */
function cargoDownloads(text: string): string {
  const all = parse(text)
  const parts = ['source', 'registries', 'registry', 'http', 'net'].filter(
    (name) => name in all && !holdsLogin(JSON.stringify(all[name])),
  )
  const isKept = (name: string, value: unknown) => !loginNames.test(name) && !Array.isArray(value)
  const kept = JSON.stringify(Object.fromEntries(parts.map((name) => [name, all[name]])), (name, value) =>
    isKept(name, value) ? value : undefined,
  )
  return copyMark + stringify(JSON.parse(kept))
}

/** Which engine and which plugins. Logins in the agent's own file are its own. */
function dockerChoices(text: string, agents: string): string {
  const { currentContext, cliPluginsExtraDirs } = JSON.parse(text)
  return JSON.stringify({ ...JSON.parse(agents || '{}'), currentContext, cliPluginsExtraDirs })
}

const copyGitSettings = (cwd: string, place: string): Promise<void> =>
  keepCopy(place, async () => {
    const { stdout } = await runGit(['config', '--list', '--includes', '--show-scope', '-z'], cwd)
    // A name alone says yes.
    const all = [...stdout.matchAll(/(?:^|\0)global\0([^\n\0]*)(?:\n([^\0]*))?/g)]
    const kept = all.filter(
      ([, key = '', value = '']) => gitSettings.test(key) && !holdsLogin(key) && !holdsLogin(value),
    )
    // Where Git looks by itself depends on the home.
    const ignored = ['', 'core.excludesfile', join(quillmereUserHomePath(), '.config', 'git', 'ignore')]
    return [ignored, ...kept]
      .map(([, key = '', value = 'true']) => gitSetting(key, expandHome(value)))
      .join('')
  })

function gitSetting(key: string, value: string): string {
  const [, section, subsection, name] = /^([^.]+)(?:\.(.*))?\.([^.]+)$/s.exec(key)!
  const quoted = (text: string) => `"${text.replace(/[\\"]/g, '\\$&').replaceAll('\n', '\\n')}"`
  return `[${section}${subsection ? ` ${quoted(subsection)}` : ''}]\n\t${name} = ${quoted(value)}\n`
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
  await copySettings('.cargo/config.toml', join(cargo, 'config.toml'), cargoDownloads)
  const found = installedFolders()
  const variables = {
    ...Object.fromEntries(Object.entries(downloads).map(([name, place]) => [name, join(folder, place)])),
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

/** Maven takes no folder but as an option, and splits options at blanks. */
function mavenDownloads(folder: string, provider: SessionRuntime['provider']): Environment {
  const users = join(quillmereUserHomePath(), '.m2', 'repository')
  const options = [`-Dmaven.repo.local=${join(folder, 'maven')}`, `-Dmaven.repo.local.tail=${users}`]
  if (/\s/.test(options.join(''))) return {}
  const own = provider === 'local-codex' ? terminalEnvironment().MAVEN_OPTS : ''
  return { MAVEN_OPTS: [own, ...options].filter(Boolean).join(' ') }
}
