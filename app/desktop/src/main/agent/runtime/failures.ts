/** What programs and services print when they fail, and the one sentence that their user reads: what has failed, in the
 * words of the one who knows, and what helps. */
import { redactedMessage } from '../../shell/redaction.ts'
import type { SessionRuntime } from '../session-records.ts'
import { readClaudeCodeVersion, readCodexVersion } from './launch.ts'

type Program = Pick<SessionRuntime, 'provider' | 'appServerBinary' | 'claudeBinary'>

/** What an older program prints where we ask for something that it does not know yet. */
const tooOld =
  /unknown variant `quillmere`|unexpected argument '--|unknown option '--|unrecognized subcommand/
const loggedOut = /Please run \/login/

export async function explainFailure(
  error: unknown,
  program: Partial<Program> = {},
  fallback: string,
): Promise<string> {
  const message = redactedMessage(error, fallback)
  if (tooOld.test(message)) {
    const { provider, appServerBinary: codex, claudeBinary: claude } = program
    const isClaude = provider === 'local-claude-code'
    const version = isClaude ? claude && readClaudeCodeVersion(claude) : codex && readCodexVersion(codex)
    const [number = ''] = /\d+\.\d[\w.-]*/.exec((await version) ?? '') ?? []
    const name = [isClaude ? 'Claude Code' : 'Codex CLI', number].filter(Boolean).join(' ')
    return `${name} is too old for Quillmere. Update it, then try again.`
  }
  if (loggedOut.test(message))
    return 'Claude Code is not logged in. Run `claude` in a terminal and log in there, then try again.'
  return message
}

/** Why a program has ended, where it says so itself. Others only warn there, or print the place in their code. */
export function lastWords(errorOutput: string): string | undefined {
  return [...errorOutput.matchAll(/^error: (.+)/gim)].at(-1)?.[1]
}
