/** Finds the agent programs: the Codex that comes with Quillmere, and the Codex and Claude Code that the user has
 * installed. */
import { closeSync, existsSync, openSync, readSync } from 'node:fs'
import { delimiter, dirname, join } from 'node:path'
import { appFolder } from '../../shell/app-info.ts'
import { expandHome, quillmereUserHomePath } from '../../shell/home.ts'
import { logMainEvent } from '../../shell/log.ts'
import { findProgram } from '../../workspace/process.ts'
import { agentRuntimeConfig } from './config.ts'

const windows = process.platform === 'win32'

/** Returns the folder with the bundled Codex and the tool servers. The packaged application and the development build
 * both have this folder. */
export const agentResourcesPath = () => join(appFolder(), 'resources')

const targetTriples: Record<string, string> = {
  'darwin-arm64': 'aarch64-apple-darwin',
  'darwin-x64': 'x86_64-apple-darwin',
  'win32-arm64': 'aarch64-pc-windows-msvc',
  'win32-x64': 'x86_64-pc-windows-msvc',
  'linux-arm64': 'aarch64-unknown-linux-musl',
  'linux-x64': 'x86_64-unknown-linux-musl',
}

function bundledCodexBinaryCandidates(): string[] {
  const { platform, arch } = process
  const triple = targetTriples[`${platform}-${arch}`]
  if (!triple) return []
  const program = join('bin', platform === 'win32' ? 'codex.exe' : 'codex')
  return [
    join('codex', `${platform}-${arch}`, triple),
    join('codex', triple),
    join('vendor', 'codex', `${platform}-${arch}`, triple),
  ].map((folder) => join(agentResourcesPath(), folder, program))
}

/** Returns the path of the Codex that runs the models of Quillmere's gateway and of custom providers: the bundled one,
 * or the user's own if the bundled one is missing. */
export function resolveQuillmereCodexBinary(): string {
  const program = findCodex()
  if (isGitLfsPointer(program))
    throw new Error(
      `Bundled Codex runtime is a Git LFS pointer, not an executable. Run git lfs pull for ${program}, then restart Quillmere.`,
    )
  return program
}

function findCodex(): string {
  const { binary } = agentRuntimeConfig()
  if (binary) {
    const path = expandHome(binary)
    if (!existsSync(path)) throw new Error(`Configured Codex binary does not exist: ${path}`)
    return path
  }
  const candidates = bundledCodexBinaryCandidates()
  const bundled = candidates.find((path) => existsSync(path))
  if (bundled) return bundled
  const { platform, arch } = process
  const installed = resolveSystemCodexBinary()
  if (!installed)
    throw new Error(
      `Bundled Codex runtime was not found for ${platform}/${arch}. Expected one of: ${candidates.join(', ')}. Reinstall or update Quillmere. As a fallback, install Codex locally and ensure the codex command is available on PATH.`,
    )
  logMainEvent('warn', 'codex.bridge', 'bundled_runtime_missing_using_system_codex', {
    platform,
    arch,
    codexBinary: installed,
    expected: candidates,
  })
  return installed
}

const systemFolders = ['/opt/homebrew/bin', '/usr/local/bin', '/usr/bin']
const installedProgram = (name: string, folders: string[]): string | undefined =>
  resolvePathExecutable(name) ??
  (windows ? undefined : folders.map((folder) => join(folder, name)).find((path) => existsSync(path)))

export const resolveSystemCodexBinary = () => installedProgram('codex', systemFolders)
export const resolveSystemClaudeCodeBinary = () =>
  installedProgram('claude', [...systemFolders, join(quillmereUserHomePath(), '.local', 'bin')])

function resolvePathExecutable(name: string): string | undefined {
  const folders = (process.env.PATH ?? process.env.Path ?? '').split(delimiter)
  const extensions = windows ? (process.env.PATHEXT ?? '.EXE;.CMD;.BAT;.COM').toLowerCase().split(';') : ['']
  return findProgram(name, folders, extensions)
}

/** True if the file is a Git LFS pointer: the short text that a checkout contains in place of a large file until `git
 * lfs pull` has run. */
export const isGitLfsPointer = (path: string): boolean =>
  firstCharacters(path, 80).startsWith('version https://git-lfs.github.com/spec/v1')

/** Returns the program that an npm command shim (a `.cmd` file) starts, or `path` itself if the file is no shim. Shims
 * are run by `cmd.exe`, which can't work in a network folder: the agent would start in the Windows folder instead. */
export function programBehindShim(path: string): string {
  const shim = /\.(cmd|bat)$/i.test(path) ? firstCharacters(path, 4096) : ''
  const [, program] = /"%(?:~dp0|dp0%)\\([^"]+)"\s+%\*/.exec(shim) ?? []
  return program ? join(dirname(path), program) : path
}

/** Returns the path of `node` if the program is a script for Node, else undefined. Searches `folder` first. */
export function nodeInterpreterOf(path: string, folder: string): string | undefined {
  const line = firstCharacters(path, 120).split('\n', 1)[0] ?? ''
  if (!line.startsWith('#!') || !/\bnode\b/.test(line)) return undefined
  const name = windows ? 'node.exe' : 'node'
  return (
    [folder, ...systemFolders].map((folder) => join(folder, name)).find((node) => existsSync(node)) ?? 'node'
  )
}

function firstCharacters(path: string, count: number): string {
  try {
    const file = openSync(path, 'r')
    try {
      const bytes = Buffer.alloc(count)
      return bytes.toString('utf8', 0, readSync(file, bytes, 0, count, 0))
    } finally {
      closeSync(file)
    }
  } catch {
    return ''
  }
}
