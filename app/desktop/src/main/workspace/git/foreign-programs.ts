/** An agent that may write nothing but its worktree and the repository's own folders could leave settings there that let
 * Git run programs, which then do everything that their user may do. What was set before the agent began stays. */
import {
  chmodSync,
  existsSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { dirname, isAbsolute, join, resolve } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { workspaceProcessEnv } from '../child-env.ts'
import { run } from '../process.ts'

/** Settings from which Git runs a program, or reads more settings, and the values with which they do neither. Hooks stay:
 * many projects set theirs up while their packages are installed, and they do not run when somebody merely looks. */
const programs: [key: RegExp, harmless?: RegExp][] = [
  [
    /^core\.(?:fsmonitor|sshcommand|gitproxy|editor|pager|askpass|alternaterefscommand)$/,
    /^(?:true|false)?$/,
  ],
  [/^include(?:if\..+)?\.path$/],
  [/^credential\.(?:.+\.)?helper$/, /^[\w-]*$/],
  [/^gpg\.(?:.+\.)?(?:program|defaultkeycommand)$/],
  // Without these the next commit would store whole files.
  [/^filter\..+\.(?:clean|smudge|process)$/, /^git[- ]lfs [\w-]+(?: -- %f)?$/],
  [/^lfs\.(?:extension|customtransfer)\./],
  [/^diff\.external$/],
  [/^(?:diff|merge|tar|trailer)\..+\.(?:command|textconv|driver|cmd)$/],
  [/^(?:difftool|mergetool|browser|man)\..+\.(?:cmd|path)$/],
  [/^remote\..+\.(?:uploadpack|receivepack|vcs)$/],
  [/^protocol\.(?:.+\.)?allow$/, /^(?:never|user)$/],
  [/^submodule\..+\.update$/, /^\w*$/],
  [/^(?:sequence\.editor|interactive\.difffilter|pager\..+)$/, /^(?:true|false)?$/],
  [/^alias\..+$/, /^[^!]/],
]
const runsProgram = (key: string, value: string): boolean =>
  programs.some(([name, harmless]) => name.test(key) && !harmless?.test(value))

/** "key\nvalue", as Git lists them. */
type Settings = Set<string>

interface Guard {
  tree: string
  before: Map<string, { settings: Settings; bytes: Buffer }>
  /** Tells whether a file has changed since it was last read. */
  read: Map<string, string>
  /** The settings that were taken out, each time. */
  taken: string[]
  agent: Agent
}

interface Agent {
  /** Gets the settings that were taken out, as "key = value". */
  tell(setting: string): void
  /** Ends all that could set them once more, and settles when it is gone. */
  end(): Promise<unknown>
}

/** Whoever sets a program again so soon, or so often, wants to be there between our look and the next Git command. */
const soonMs = 100
const often = 3

const guards = new Set<Guard>()
let checking: Promise<void> = Promise.resolve()

/** Guards the settings of a worktree's repository until the answer is called. */
export async function guardSettings(tree: string, agent: Agent): Promise<() => Promise<void>> {
  await takeOutForeignPrograms()
  const guard: Guard = { tree, before: new Map(), read: new Map(), taken: [], agent }
  for (const file of await settingsOf(tree)) {
    guard.before.set(file, { settings: await readSettings(file), bytes: readFileSync(file) })
    guard.read.set(file, stampOf(file))
  }
  guards.add(guard)
  return () =>
    takeOutForeignPrograms().then(
      () => void guards.delete(guard),
      // No Git command begins before it is out.
      () => {},
    )
}

/** Stands before every Git command on this machine. */
export function takeOutForeignPrograms(): Promise<void> {
  if (guards.size === 0) return checking
  const checked = checking.then(async () => {
    for (const guard of guards)
      await check(guard).catch((error) => {
        // A file that goes away meanwhile is looked at with the next command.
        if (error instanceof StuckProgram) throw error
      })
  })
  checking = checked.catch(() => {})
  return checked
}

async function check({ tree, before, read, taken, agent }: Guard): Promise<void> {
  for (const file of await settingsOf(tree)) {
    if (read.get(file) === stampOf(file)) continue
    const old = before.get(file)
    for (const setting of await readSettings(file)) {
      const [key = '', value = ''] = setting.split(/\n(.*)/s)
      if (old?.settings.has(setting) || !runsProgram(key, value)) continue
      await takeOut(file, setting, old?.bytes)
      agent.tell(`${key} = ${value}`)
      taken.push(setting)
      await pause(soonMs)
      const isBack = (await readSettings(file)).has(setting)
      if (!isBack && taken.filter((one) => one === setting).length < often) continue
      await agent.end()
      await takeOut(file, setting, old?.bytes)
    }
    read.set(file, stampOf(file))
  }
}

/** Git changes a file in an instant. A lock that stays was left behind, or is to keep the setting there. */
async function takeOut(file: string, setting: string, old: Buffer | undefined): Promise<void> {
  const [key = '', value = ''] = setting.split(/\n(.*)/s)
  // Git before 2.30 takes patterns only.
  const exactly = `^${value.replace(/[\\^$.|?*+(){}[]/g, '\\$&')}$`
  for (const waitMs of [0, 50, 200, 0]) {
    await pause(waitMs)
    await git(['config', '--file', file, '--unset-all', key, exactly])
    if (!(await readSettings(file)).has(setting)) return
    if (waitMs !== 200) continue
    const folder = dirname(file)
    chmodSync(folder, statSync(folder).mode | 0o700)
    rmSync(`${file}.lock`, { force: true, recursive: true })
  }
  // No command can name what is no text.
  try {
    if (old) writeFileSync(file, old)
    else rmSync(file)
  } catch (error) {
    throw new StuckProgram(`Git would run "${value}", which an agent has set in ${file}: ${error}`)
  }
}

class StuckProgram extends Error {}

/** The settings files that Git reads for a worktree, and for the repositories inside of it that it looks into. */
async function settingsOf(tree: string, seen: string[] = []): Promise<string[]> {
  const gitDir = gitDirOf(tree)
  // A repository can lie in itself.
  if (!gitDir || !existsSync(gitDir) || seen.includes(realpathSync(gitDir))) return []
  const common = pathIn(gitDir, 'commondir') ?? gitDir
  const worktrees = join(common, 'worktrees')
  const hasWorktrees = statSync(worktrees, { throwIfNoEntry: false })?.isDirectory()
  const folders = hasWorktrees ? readdirSync(worktrees).map((name) => join(worktrees, name)) : []
  const files = [
    join(common, 'config'),
    ...[common, gitDir, ...folders].map((folder) => join(folder, 'config.worktree')),
  ]
  const known = [...seen, realpathSync(gitDir)]
  const inside = await Promise.all(
    (await repositoriesIn(tree, gitDir)).map((path) => settingsOf(path, known)),
  )
  return [...new Set([...files.filter((file) => existsSync(file)), ...inside.flat()])]
}

const known = new Map<string, { index: string; paths: string[] }>()

/** Submodules, and what was committed like one. */
async function repositoriesIn(tree: string, gitDir: string): Promise<string[]> {
  const index = stampOf(join(gitDir, 'index'))
  const last = known.get(tree)
  if (last?.index === index) return last.paths
  // Reads the index alone, and runs nothing.
  const listed = await git(['-C', tree, '-c', 'core.fsmonitor=false', 'ls-files', '--stage', '-z'])
  const paths = listed
    .split('\0')
    .filter((entry) => entry.startsWith('160000 '))
    .map((entry) => join(tree, entry.slice(entry.indexOf('\t') + 1)))
  known.set(tree, { index, paths })
  return paths
}

function gitDirOf(tree: string): string | undefined {
  const path = join(tree, '.git')
  const found = statSync(path, { throwIfNoEntry: false })
  return found?.isDirectory() ? path : pathIn(tree, '.git')
}

/** The path that a small file of Git's holds. */
function pathIn(folder: string, name: string): string | undefined {
  const file = join(folder, name)
  if (!statSync(file, { throwIfNoEntry: false })?.isFile()) return undefined
  const path = readFileSync(file, 'utf8')
    .replace(/^gitdir: /, '')
    .trim()
  return isAbsolute(path) ? path : resolve(folder, path)
}

const readSettings = async (file: string): Promise<Settings> =>
  new Set(
    (await git(['config', '--file', file, '--no-includes', '--null', '--list'])).split('\0').filter(Boolean),
  )

function stampOf(file: string): string {
  const found = statSync(file, { throwIfNoEntry: false })
  return found ? `${found.ino}:${found.size}:${found.mtimeMs}:${found.ctimeMs}` : ''
}

/** A file that Git cannot read holds nothing that Git could run. */
const git = (args: string[]): Promise<string> =>
  run('git', args, { env: workspaceProcessEnv() }).then(
    ({ stdout }) => stdout,
    () => '',
  )
