/** Turns the error output of programs and services into one sentence for the user: what failed, in the words of the
 * program that knows the cause, and what to do about it. */
import { redactedMessage } from '../../shell/redaction.ts'
import type { SessionRuntime } from '../session-records.ts'
import { codexLogin, readClaudeCodeVersion, readCodexVersion } from './launch.ts'

type Program = Pick<SessionRuntime, 'provider' | 'appServerBinary' | 'claudeBinary'>

/** Error messages of a program that is too old to support an option or request of ours. */
const tooOld =
  /unknown variant `quillmere`|unexpected argument '--|unknown option '--|unrecognized subcommand/
const loggedOut: Partial<Record<SessionRuntime['provider'], RegExp>> = {
  'local-claude-code': /Please run \/login/,
  'local-codex': /\bsign(?:ing)? in again\b|Missing bearer or basic authentication/,
}

export async function explainFailure(
  error: unknown,
  program: Partial<Program> = {},
  fallback: string,
): Promise<string> {
  const message = redactedMessage(error, fallback)
  const { provider = 'quillmere', appServerBinary: codex = '', claudeBinary: claude } = program
  const isClaude = provider === 'local-claude-code'
  if (tooOld.test(message)) {
    const version = isClaude ? claude && readClaudeCodeVersion(claude) : codex && readCodexVersion(codex)
    const [number = ''] = /\d+\.\d[\w.-]*/.exec((await version) ?? '') ?? []
    const name = [isClaude ? 'Claude Code' : 'Codex CLI', number].filter(Boolean).join(' ')
    return `${name} is too old for Quillmere. Update it, then try again.`
  }
  if (!loggedOut[provider]?.test(message)) return message
  return isClaude
    ? 'Claude Code is not logged in. Run `claude` in a terminal and log in there, then try again.'
    : `Codex is not logged in. Run codex login in a terminal, then try again: ${codexLogin(codex)}`
}

/** Returns the reason for a program's exit, if its error output has a line "error: …". Other programs write only
 * warnings or source locations there. */
export function lastWords(errorOutput: string): string | undefined {
  return [...errorOutput.matchAll(/^error: (.+)/gim)].at(-1)?.[1]
}
