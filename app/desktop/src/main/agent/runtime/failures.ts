/** What programs and services print when they fail, and the one sentence that their user reads: what has failed, in the
 * words of the one who knows, and what helps. */
import { redactedMessage } from '../../shell/redaction.ts'
import type { SessionRuntime } from '../session-records.ts'
import { codexLogin, readClaudeCodeVersion, readCodexVersion } from './launch.ts'

type Program = Pick<SessionRuntime, 'provider' | 'appServerBinary' | 'claudeBinary'>

/** What an older program prints where we ask for something that it does not know yet. */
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

/** Why a program has ended, where it says so itself. Others only warn there, or print the place in their code. */
export function lastWords(errorOutput: string): string | undefined {
  return [...errorOutput.matchAll(/^error: (.+)/gim)].at(-1)?.[1]
}
