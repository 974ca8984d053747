import { redactSecret } from '../../shell/redaction.ts'
import { summarizeUnknown } from '../service/log.ts'
import { fields, firstText } from '../turn/fields.ts'

/** Codex goes on by itself after these. */
export const isRecoverableCodexError = (method: string, params: unknown): boolean =>
  method === 'error' && fields(params).willRetry === true

export function summarizeRecoverableCodexError(params: unknown): string {
  const error = fields(fields(params).error)
  const details = firstText(error.additionalDetails, fields(params).additionalDetails)
  const message = firstText(error.message) ?? 'Codex stream is reconnecting.'
  return redactSecret(details ? `${message}: ${details}` : message)
}

/** The sentence for a turn that failed, from the notification that says so. */
export function describeFailure(params: unknown): string {
  const message = firstText(
    fields(fields(fields(params).turn).error).message,
    fields(fields(params).error).message,
  )
  return (message && redactSecret(plainMessage(message))) || summarizeUnknown(params) || 'Codex turn failed'
}

/** Some refusals of a model service arrive as its whole JSON answer. */
function plainMessage(message: string): string {
  if (!message.trimStart().startsWith('{')) return message
  try {
    return firstText(fields(fields(JSON.parse(message)).error).message) ?? message
  } catch {
    return message
  }
}
