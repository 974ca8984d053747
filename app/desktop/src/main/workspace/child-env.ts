import { existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { appResourcesPath } from '../shell/home.ts'
import { withWorkspaceSshAuthEnv } from './ssh-auth-env.ts'

/** Folders with Git, SSH and their helpers. The search path of a desktop application lacks them. */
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

/** Returns a search path with the tool folders appended. */
const withWorkspaceToolPaths = (value: string): string =>
  [...new Set([...pathParts(value), ...workspaceToolPaths])].join(delimiter)

/** Returns a search path that begins with the given folder. */
export const prependPath = (value: string, folder: string): string =>
  [folder, ...value.split(delimiter).filter((part) => part && part !== folder)].join(delimiter)

/** Changes the search path and stores it under a single name. Windows writes "Path", and if several spellings were set,
 * a child process could get any of them. */
export function changeSearchPath(env: NodeJS.ProcessEnv, change: (value: string) => string): void {
  const spellings = Object.keys(env).filter((name) => name.toUpperCase() === 'PATH')
  const name = spellings.includes('PATH') ? 'PATH' : (spellings[0] ?? 'PATH')
  const value = change(env[name] ?? '')
  for (const other of spellings) delete env[other]
  env[name] = value
}

/** Allows paths of more than 260 characters in Git for Windows, since worktrees have long paths. Uses the same variable
 * as `git -c`. The documented variables have "KEY" in their names, and agents hide such variables from commands. */
export function allowLongPaths(env: NodeJS.ProcessEnv): void {
  if (process.platform !== 'win32') return
  const settings = [env.GIT_CONFIG_PARAMETERS, "'core.longpaths=true'"]
  env.GIT_CONFIG_PARAMETERS = settings.filter(Boolean).join(' ')
}

/** Variables listed by `git rev-parse --local-env-vars`. Each would make Git use a different repository. */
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

/** Returns the environment for Git on this machine. Git reaches remotes with the application's own settings and
 * credentials. Its messages must be English, because those about locks and missing programs are parsed. */
export function workspaceProcessEnv(): NodeJS.ProcessEnv {
  const env: NodeJS.ProcessEnv = { ...process.env, GIT_TERMINAL_PROMPT: '0', LANGUAGE: 'en' }
  for (const name of repositoryVariables) delete env[name]
  changeSearchPath(env, withWorkspaceToolPaths)
  allowLongPaths(env)
  return env
}

/** Returns the environment for all other programs, above all `ssh`. Adds the SSH agent and the Kerberos credentials. */
export const workspaceExecutorProcessEnv = (): Promise<NodeJS.ProcessEnv> =>
  withWorkspaceSshAuthEnv(workspaceProcessEnv())
