/** Reads what Claude Code writes: its messages, and why it ended. */
import { relative } from 'node:path'
import { isPathInside } from '../../shell/path-inside.ts'
import { asArray, asRecord, asString, type Fields, firstString } from '../turn/fields.ts'

export function readClaudeContentText(content: unknown): string {
  if (typeof content === 'string') return content
  return asArray(content)
    .map((part) => asString(part) ?? firstString(asRecord(part).text, asRecord(part).content) ?? '')
    .join('')
}

/** What the last "result" event gives as the reason of a failure; nothing for a turn that went well. */
export function readClaudeResultError(result: Record<string, unknown>): string | undefined {
  if (result.is_error !== true) return undefined
  const errors = asArray(result.errors).filter((error) => typeof error === 'string')
  return firstString(errors.join('\n'), result.result) ?? 'Claude Code turn failed.'
}

const clearBeginning = /^(?:Failed to|Error:|API Error:)/
const clearWords =
  /\b(?:API Error|authentication_failed|rate limit|insufficient|unauthorized|forbidden)\b|余额|额度/i

/** Why a turn's process ended badly, in the clearest words that there are. */
export function claudeCodeExitMessage(
  code: number | null,
  standardError: string,
  answer: string,
  resultError?: string,
): string {
  // Warnings stand on standard error as well, and may be all that stands there.
  if (standardError && resultError && !standardError.includes(resultError))
    return `${standardError}\n\n${resultError}`
  if (standardError) return standardError
  if (resultError) return resultError
  if (!answer) return `Claude Code exited with code ${code ?? 'unknown'}.`
  if (clearBeginning.test(answer) || clearWords.test(answer)) return answer
  return `Claude Code exited with code ${code ?? 'unknown'} after partial output:\n\n${answer}`
}

/** Why a hook of the user's has refused the prompt. The CLI's own sentence repeats the whole prompt. */
export function readPromptRefusal({
  prevent_continuation,
  prompt_submit_outcome,
  content,
}: Fields): string | undefined {
  if (prevent_continuation !== true) return undefined
  return firstString(
    asRecord(prompt_submit_outcome).reason,
    asString(content)?.split('\n\nOriginal prompt:')[0]?.trim(),
  )
}

const limitNames: Record<string, string> = { five_hour: 'five-hour', seven_day: 'weekly' }

/** What a subscriber should know before the limit is reached, and when they begin to pay for more. */
export function describeLimit(limit: Fields): string | undefined {
  if (limit.isUsingOverage === true || limit.overageInUse === true)
    return 'The limit of your Claude subscription is used up: what Claude does now costs extra.'
  if (limit.status !== 'allowed_warning' || typeof limit.utilization !== 'number') return undefined
  const name = limitNames[String(limit.rateLimitType)]
  const share = Math.floor(limit.utilization * 100)
  return `${share}% of the ${name ? `${name} ` : ''}limit of your Claude subscription is used.`
}

/** A question that was cancelled, since nobody can answer it here. */
export function describeQuestion({ subtype, mcp_server_name, message }: Fields): string {
  if (subtype !== 'elicitation') return `Claude Code asked for "${subtype}", which Quillmere cannot answer.`
  return `The tool server "${mcp_server_name}" asked, and got no answer: ${asString(message) ?? ''}`
}

/** Arguments that say what a tool of the CLI's own works on. */
const subjects = ['url', 'skill', 'pattern', 'query', 'description']

/** A call of a tool, in the words that Codex has for it. Files below `cwd` are named from there. */
export function describeToolUse(call: Fields, cwd: string): Fields & { type: string } {
  const name = asString(call.name) ?? ''
  const input = asRecord(call.input)
  const file = firstString(input.file_path, input.notebook_path)
  const path = file && isPathInside(cwd, file) ? relative(cwd, file) : file
  switch (name) {
    case 'Bash':
    case 'PowerShell':
      return { type: 'commandExecution', command: input.command }
    case 'Edit':
    case 'MultiEdit':
    case 'Write':
    case 'NotebookEdit':
      return { type: 'fileChange', changes: [{ path }] }
    case 'WebSearch':
      return { type: 'webSearch', query: input.query }
    case 'Agent':
    case 'Task':
      return { type: 'collabAgentToolCall', tool: 'spawnAgent' }
    default: {
      const [, , toolOfServer] = name.split('__')
      const subject = path ?? firstString(...subjects.map((subject) => input[subject]))
      return { type: 'mcpToolCall', tool: toolOfServer ?? [name, subject].filter(Boolean).join(' ') }
    }
  }
}
