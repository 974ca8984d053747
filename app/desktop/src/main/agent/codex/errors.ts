import { extractErrorMessage } from '../../network/error-message.ts'
import { redactSecret } from '../../shell/redaction.ts'
import { summarizeUnknown } from '../service/log.ts'
import { asRecord, firstString } from '../turn/fields.ts'

/** True if Codex retries by itself after this error. */
export const isRecoverableCodexError = (method: string, params: unknown): boolean =>
  method === 'error' && asRecord(params).willRetry === true

export function summarizeRecoverableCodexError(params: unknown): string {
  const error = asRecord(asRecord(params).error)
  const details = firstString(error.additionalDetails, asRecord(params).additionalDetails)
  const message = firstString(error.message) ?? 'Codex stream is reconnecting.'
  const reason = details && plainMessage(details)
  // `reason` already says when the next retry starts, so leave out Codex's retry count.
  if (reason && /again in \d+s\.$/.test(reason)) return redactSecret(reason)
  return redactSecret(reason ? `${message}: ${reason}` : message)
}

/** Returns the message for a failed turn, from the notification that reports the failure. */
export function describeFailure(params: unknown): string {
  const message = failureMessage(params)
  return (message && redactSecret(plainMessage(message))) || summarizeUnknown(params) || 'Codex turn failed'
}

/** Returns what else is known about an error response of the model's service. */
export function readRefusal(params: unknown): { status?: number; isTooLong?: boolean } {
  const status = Number(refusal.exec(failureMessage(params) ?? '')?.[1])
  const { error } = asRecord(asRecord(params).turn ?? params)
  const isTooLong = asRecord(error).codexErrorInfo === 'contextWindowExceeded'
  return { ...(status && { status }), ...(isTooLong && { isTooLong }) }
}

const failureMessage = (params: unknown): string | undefined =>
  firstString(
    asRecord(asRecord(asRecord(params).turn).error).message,
    asRecord(asRecord(params).error).message,
  )

/** Matches "unexpected status 402 Payment Required: MESSAGE, url: ADDRESS". */
const refusal = /^unexpected status (\d{3})([^:]*):(.*?)(?:, url: .*)?$/s

/** Returns the service's own message. Some errors contain its whole JSON response. */
function plainMessage(text: string): string {
  const message = text.replace(/^stream disconnected before completion: /, '')
  const [, status, reason = '', words = message] = refusal.exec(message) ?? []
  return extractErrorMessage(words.trim() || reason.trim(), Number(status ?? 0))
}
