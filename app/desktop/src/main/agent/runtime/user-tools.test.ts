import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { codexPhaseRootPath, quillmereLogsPath } from '../../shell/home.ts'
import { useThrowAwayHome } from '../../shell/testing/home.ts'
import { git } from '../../workspace/testing/repositories.ts'
import { agentFolders } from './homes.ts'
import { furnishHome, openDownloads, toolVariables } from './user-tools.ts'

const home = useThrowAwayHome()

function write(file: string, ...lines: string[]) {
  const path = join(home.path, file)
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, `${lines.join('\n')}\n`)
}

/** All that lies below a folder, in one text. */
const textBelow = (folder: string): string =>
  readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => readFileSync(join(entry.parentPath, entry.name), 'utf8'))
    .join('\n')

test("an agent's home has the settings of its user, and none of their logins", async () => {
  vi.stubEnv('GIT_CONFIG_GLOBAL', join(home.path, '.gitconfig'))
  write(
    '.npmrc',
    'registry=https://mirror.example/npm/',
    'cafile=~/company.pem',
    'init-author-name=Ann',
    '  //mirror.example/npm/:_authToken=hers',
    '@own:registry=https://mirror.example/k3jf83hfk2l9d8s7hers/npm/',
    'proxy=http://ann:hers@proxy:3128',
    'cert="-----BEGIN CERTIFICATE-----\\nhers"',
    'key="-----BEGIN PRIVATE KEY-----\\nhers"',
  )
  write(
    '.config/pip/pip.conf',
    '[global]',
    'cert = /company.pem',
    'extra-index-url = https://ann:hers@pypi.example/simple',
    '    https://pypi.example/simple',
    'index-url = https://mirror.example/pypi',
  )
  write(
    '.cargo/config.toml',
    'build.rustflags = ["-C", "debuginfo=1"]',
    '[source]',
    'crates-io.replace-with = "mirror"',
    'mirror.registry = "https://mirror.example/crates"',
    '[registries.own]',
    'token = """',
    'hers"""',
    'index = "sparse+https://own.example/"',
    '[http]',
    'proxy = "ann:hers@proxy:3128"',
  )
  write('.docker/config.json', '{"currentContext": "desk", "auths": {"hub.example": {"auth": "hers"}}}')
  write('.docker/contexts/meta/desk/meta.json', '{}')
  write(
    '.gitconfig',
    '[user]',
    'name = "Ann \\"A\\" Lee"',
    '[url "git@github-work:"]',
    'insteadOf = git@github.com:',
    '[url "https://ann:hers@git.example/"]',
    'insteadOf = https://git.example/',
    '[commit]',
    'gpgSign = true',
    '[core]',
    'excludesFile = ~/ignored',
    '[include]',
    'path = more',
  )
  write('more', '[filter "lfs"]', 'clean = git-lfs clean -- %f', 'required', '[http]', 'extraHeader = hers')
  const { HOME: own, XDG_CONFIG_HOME } = agentFolders('u')
  mkdirSync(own, { recursive: true })
  writeFileSync(join(own, '.npmrc'), 'registry=https://old.example/\n//own.example/:_authToken=its\n')

  for (const _ of ['first', 'again']) await furnishHome('u', home.path)
  const opened = await openDownloads('u', 'quillmere')
  const copied = (file: string) => readFileSync(file, 'utf8').replace(/^# Settings of your user.*\n/, '')
  expect(copied(join(own, '.npmrc'))).toBe(
    `registry=https://mirror.example/npm/\ncafile=${home.path}/company.pem\ninit-author-name=Ann\n//own.example/:_authToken=its\n`,
  )
  expect(copied(join(XDG_CONFIG_HOME, 'pip', 'pip.conf'))).toBe(
    '[global]\ncert = /company.pem\nindex-url = https://mirror.example/pypi\n',
  )
  for (const cargo of [opened['shell_environment_policy.set.CARGO_HOME']!, join(own, '.cargo')]) {
    const text = readFileSync(join(cargo, 'config.toml'), 'utf8')
    expect(text).toContain('replace-with = "mirror"')
    expect(text).toContain('sparse+https://own.example/')
    expect(text).not.toContain('rustflags')
  }
  expect(JSON.parse(readFileSync(join(own, '.docker', 'config.json'), 'utf8'))).toEqual({
    currentContext: 'desk',
  })
  expect(git(home.path, 'config', '--file', join(own, '.gitconfig'), '--list').trim().split('\n')).toEqual([
    `core.excludesfile=${join(home.path, '.config', 'git', 'ignore')}`,
    'user.name=Ann "A" Lee',
    'url.git@github-work:.insteadof=git@github.com:',
    `core.excludesfile=${join(home.path, 'ignored')}`,
    'filter.lfs.clean=git-lfs clean -- %f',
    'filter.lfs.required=true',
  ])

  // What its user has deleted goes, and what the agent has made itself stays.
  rmSync(join(home.path, '.npmrc'))
  writeFileSync(join(own, '.yarnrc'), 'registry "https://its.example/"\n')
  await furnishHome('u', home.path)
  expect(copied(join(own, '.npmrc')).trim()).toBe('//own.example/:_authToken=its')
  expect(copied(join(own, '.yarnrc'))).toBe('registry "https://its.example/"\n')

  // A parser shows the lines around a mistake.
  write('.cargo/config.toml', 'token = "hers', '[')
  write('.docker/config.json', '{"auth": "hers"')
  await furnishHome('u', home.path)
  await vi.waitFor(() => expect(textBelow(quillmereLogsPath())).toContain('tool_settings_not_copied'))
  expect(textBelow(codexPhaseRootPath('u')) + textBelow(quillmereLogsPath())).not.toContain('hers')
  expect(existsSync(join(own, '.docker', 'contexts', 'meta', 'desk', 'meta.json'))).toBe(true)
})

test('settings stay whole whose folder an agent has linked into its home', async () => {
  const { HOME: own } = agentFolders('v')
  write('.cargo/config.toml', '[registries.own]', 'token = "hers"')
  mkdirSync(own, { recursive: true })
  symlinkSync(join(home.path, '.cargo'), join(own, '.cargo'), 'junction')
  await furnishHome('v', home.path)
  expect(readFileSync(join(home.path, '.cargo', 'config.toml'), 'utf8')).toContain('hers')
})

test('of the variables of a shell those pass that name folders and mirrors', () => {
  write('jdk/release', '')
  write('.rustup/settings.toml', '')
  const folder = join(home.path, 'jdk')
  const passing = {
    JAVA_HOME: folder,
    PKG_CONFIG_PATH: folder,
    ELECTRON_MIRROR: 'https://mirror.example/electron/',
    COREPACK_INTEGRITY_KEYS: '{"npm":[{"keyid":"SHA256:jl3bwswu80Pj","key":"MFkwEwYHKoZIzj0CAQYI"}]}',
    TZ: 'Asia/Shanghai',
  }
  const withheld = {
    API_KEY: 'hers',
    ODD_KEY: '/hers+Zm9v/YmFy',
    COREPACK_NPM_TOKEN: 'hers',
    OWN_REGISTRY: 'https://ann:hers@own.example',
    CARGO_HOME: folder,
    AWS_CONFIG_FOLDER: folder,
    ZDOTDIR: folder,
    MAVEN_OPTS: '-Dpassword=hers',
  }
  for (const [name, value] of Object.entries({ ...passing, ...withheld })) vi.stubEnv(name, value)
  const found = toolVariables()
  expect(found).toMatchObject({ ...passing, RUSTUP_HOME: join(home.path, '.rustup') })
  expect(Object.keys(withheld).filter((name) => name in found)).toEqual([])
})
