import { extractErrorMessage } from '../../network/error-message.ts'
import { redactSecret } from '../../shell/redaction.ts'
import { summarizeUnknown } from '../service/log.ts'
import { asRecord, firstString } from '../turn/fields.ts'

/** Codex goes on by itself after these. */
export const isRecoverableCodexError = (method: string, params: unknown): boolean =>
  method === 'error' && asRecord(params).willRetry === true

export function summarizeRecoverableCodexError(params: unknown): string {
  const error = asRecord(asRecord(params).error)
  const details = firstString(error.additionalDetails, asRecord(params).additionalDetails)
  const message = firstString(error.message) ?? 'Codex stream is reconnecting.'
  const reason = details && plainMessage(details)
  // Our translator tells when Codex asks again: how often it has done so means nothing then.
  if (reason && /again in \d+s\.$/.test(reason)) return redactSecret(reason)
  return redactSecret(reason ? `${message}: ${reason}` : message)
}

/** The sentence for a turn that failed, from the notification that says so. */
export function describeFailure(params: unknown): string {
  const message = failureMessage(params)
  return (message && redactSecret(plainMessage(message))) || summarizeUnknown(params) || 'Codex turn failed'
}

/** What else is known of a refusal by the model's service. */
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

/** As in "unexpected status 402 Payment Required: WORDS, url: ADDRESS". */
const refusal = /^unexpected status (\d{3})([^:]*):(.*?)(?:, url: .*)?$/s

/** The service's own words: some refusals hold its whole JSON answer. */
function plainMessage(text: string): string {
  const message = text.replace(/^stream disconnected before completion: /, '')
  const [, status, reason = '', words = message] = refusal.exec(message) ?? []
  return extractErrorMessage(words.trim() || reason.trim(), Number(status ?? 0))
}
