import { existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { appResourcesPath } from '../shell/home.ts'
import { withWorkspaceSshAuthEnv } from './ssh-auth-env.ts'

/** Where Git, SSH and their helpers lie that a desktop application does not find by itself. */
const workspaceToolPaths: readonly string[] =
  process.platform === 'win32'
    ? ['cmd', 'bin', 'usr/bin', 'mingw64/bin']
        .map((folder) => join(appResourcesPath(), 'git', 'win32-x64', folder))
        .filter((folder) => existsSync(folder))
    : ['/opt/homebrew/bin', '/opt/homebrew/sbin', '/usr/local/bin', '/usr/bin', '/bin', '/usr/sbin', '/sbin']

const pathParts = (value: string) =>
  value
    .split(delimiter)
    .map((part) => part.trim())
    .filter(Boolean)

/** A search path with the tool folders behind what it holds. */
const withWorkspaceToolPaths = (value: string): string =>
  [...new Set([...pathParts(value), ...workspaceToolPaths])].join(delimiter)

/** A search path that begins with one folder. */
export const prependPath = (value: string, folder: string): string =>
  [folder, ...value.split(delimiter).filter((part) => part && part !== folder)].join(delimiter)

/** Changes the search path under the one name that it has: Windows writes "Path", and of two spellings a child
 * would get either. */
export function changeSearchPath(env: NodeJS.ProcessEnv, change: (value: string) => string): void {
  const spellings = Object.keys(env).filter((name) => name.toUpperCase() === 'PATH')
  const name = spellings.includes('PATH') ? 'PATH' : (spellings[0] ?? 'PATH')
  const value = change(env[name] ?? '')
  for (const other of spellings) delete env[other]
  env[name] = value
}

/** Git for Windows stops at 260 characters unless it is told otherwise, and worktrees lie deep. This is how `git -c`
 * hands its settings on; the variables that are meant for it are called keys, and agents hide keys from commands. */
export function allowLongPaths(env: NodeJS.ProcessEnv): void {
  if (process.platform !== 'win32') return
  const settings = [env.GIT_CONFIG_PARAMETERS, "'core.longpaths=true'"]
  env.GIT_CONFIG_PARAMETERS = settings.filter(Boolean).join(' ')
}

/** What `git rev-parse --local-env-vars` lists: each would send Git to another repository than it is told. */
const repositoryVariables = [
  'GIT_ALTERNATE_OBJECT_DIRECTORIES',
  'GIT_COMMON_DIR',
  'GIT_CONFIG',
  'GIT_CONFIG_COUNT',
  'GIT_CONFIG_PARAMETERS',
  'GIT_DIR',
  'GIT_GRAFT_FILE',
  'GIT_IMPLICIT_WORK_TREE',
  'GIT_INDEX_FILE',
  'GIT_NO_REPLACE_OBJECTS',
  'GIT_OBJECT_DIRECTORY',
  'GIT_PREFIX',
  'GIT_REPLACE_REF_BASE',
  'GIT_SHALLOW_FILE',
  'GIT_WORK_TREE',
]

/** For Git on this machine, which reaches remotes with what the application itself has. It has to speak English: what
 * it says of locks and missing programs is read. */
export function workspaceProcessEnv(): NodeJS.ProcessEnv {
  const env: NodeJS.ProcessEnv = { ...process.env, GIT_TERMINAL_PROMPT: '0', LANGUAGE: 'en' }
  for (const name of repositoryVariables) delete env[name]
  changeSearchPath(env, withWorkspaceToolPaths)
  allowLongPaths(env)
  return env
}

/** For everything else, `ssh` above all: with the SSH agent and the Kerberos credentials. */
export const workspaceExecutorProcessEnv = (): Promise<NodeJS.ProcessEnv> =>
  withWorkspaceSshAuthEnv(workspaceProcessEnv())
