import { isRecord } from '@quillmere/domain/checks'
import type { RechargeMethod } from '@quillmere/domain/cloud-records'
import { apiJson } from '../cloud/client.ts'
import { normalizeSubscriptionUsageSummary, type UsageSummary } from './usage.ts'
import { fieldsOf } from './usage-fields.ts'

const authorization = (token: string) => ({ authorization: `Bearer ${token}` })

/** Fails on an answer that is no summary at all: read as one, it would show a balance of 0 and block work. */
export async function getSubscriptionUsage(token: string): Promise<UsageSummary> {
  const answer = await apiJson<unknown>('/me/usage', { headers: authorization(token) })
  if (!isRecord(answer)) throw new Error('Quillmere API answered no usage summary.')
  return normalizeSubscriptionUsageSummary(answer)
}

/** Asks for a payment page. The caller tests `checkoutUrl`, which may be missing from the answer. */
export async function createRechargeCheckout(
  token: string,
  amountUsd: number,
  method: RechargeMethod = 'card',
): Promise<{ checkoutUrl?: unknown }> {
  const answer = await apiJson<unknown>('/billing/recharge-checkout', {
    method: 'POST',
    headers: authorization(token),
    body: JSON.stringify({ amountUsd, method }),
  })
  return fieldsOf(answer)
}
