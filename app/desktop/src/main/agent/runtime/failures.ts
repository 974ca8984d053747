/** What programs and services print when they fail, and the one sentence that their user reads: what has failed, in the
 * words of the one who knows, and what helps. */
import { STATUS_CODES } from 'node:http'
import { cutText } from '@quillmere/domain/text'
import { redactedMessage } from '../../shell/redaction.ts'
import type { SessionRuntime } from '../types.ts'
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

/** The sentence in what a service answers. A gateway's error page says no more than its status. */
export function plainWords(said: string, status: number): string {
  const words = sentenceIn(said.trim())
  if (words && !/^\s*</.test(words)) return cutText(words, 2000)
  return status
    ? `${status} ${STATUS_CODES[status] ?? ''}`.trim()
    : 'The model service has answered with a web page.'
}

function sentenceIn(said: string): string {
  if (!/^[[{]/.test(said)) return said
  try {
    return findSentence(JSON.parse(said)) ?? said
  } catch {
    return said
  }
}

/** Services keep it under different names, some in a list. Some have only a code. */
function findSentence(value: unknown): string | undefined {
  if (typeof value === 'string') return value
  if (typeof value !== 'object' || value === null) return undefined
  const fields = value as Record<string, unknown>
  // Of a check of the whole request, which says of each field apart what is wrong with it.
  if (Array.isArray(fields.loc) && typeof fields.msg === 'string')
    return `${fields.loc.join('.')}: ${fields.msg}`
  for (const name of ['error', 'message', 'detail', 'msg', '0', 'code']) {
    const found = findSentence(fields[name])
    if (found) return found
  }
  return undefined
}
