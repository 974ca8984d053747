import { randomUUID } from 'node:crypto'
import type { LocatedPath } from '../location.ts'
import { shellQuoteForRemoteCommand } from '../shell-quote.ts'
import { runSshScript } from '../ssh.ts'
import { type GitOptions, gitAt, gitQuery, readingOptions } from './run.ts'

/** Runs read-only Git commands. Returns the output of each, or undefined for a command that failed. On this machine
 * they run in parallel. On an SSH host they use one connection. */
export function gitQueryAll(
  checkout: LocatedPath,
  commands: readonly string[][],
): Promise<(string | undefined)[]> {
  const { location, path } = checkout
  if (location.kind === 'ssh')
    return askHost(
      location.target,
      commands.map((args) => gitScript(path, args)),
    ).catch(() => commands.map(() => undefined))
  return Promise.all(
    commands.map((args) =>
      gitQuery(checkout, args).then(
        ({ stdout }) => stdout,
        () => undefined,
      ),
    ),
  )
}

export const gitScript = (path: string, args: string[]): string =>
  ['git', '-C', path, ...readingOptions, ...args].map(shellQuoteForRemoteCommand).join(' ')

/** Runs Git commands that change something, one after the other, and stops at the first that fails. On an SSH host they
 * are sent together. */
export async function runGitInOrder(
  checkout: LocatedPath,
  commands: readonly string[][],
  options?: GitOptions,
): Promise<void> {
  const { location, path } = checkout
  if (location.kind !== 'ssh') for (const args of commands) await gitAt(checkout, args, options)
  else {
    const lines = commands.map((args) => ['git', ...args].map(shellQuoteForRemoteCommand).join(' '))
    const script = ['export LANGUAGE=en', 'cd -- "$1"', ...lines].join('\n')
    await runSshScript(location.target, script, [path], options)
  }
}

/** Runs read-only shell scripts on an SSH host, one after the other. They are sent together, since each round trip
 * takes time. Returns the output of each, or undefined for a script that failed. Fails if the host does not respond. */
export async function askHost(target: string, scripts: readonly string[]): Promise<(string | undefined)[]> {
  const marker = randomUUID()
  const sections = scripts.map(
    (script) => `(\n${script}\n) 2>/dev/null && code=0 || code=$?\nprintf '\\000${marker} %s\\000' "$code"`,
  )
  const { stdout } = await runSshScript(target, sections.join('\n'), [])
  const parts = stdout.split(new RegExp(`\0${marker} (\\d+)\0`))
  return scripts.map((_, index) => (parts[index * 2 + 1] === '0' ? parts[index * 2] : undefined))
}
