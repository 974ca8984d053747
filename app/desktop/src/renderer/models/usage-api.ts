import { isRecord } from '@quillmere/domain/checks'
import type { RechargeMethod } from '@quillmere/domain/cloud-records'
import { callApi } from '../cloud/records.ts'
import { normalizeSubscriptionUsageSummary, type UsageSummary } from './usage.ts'
import { fieldsOf } from './usage-fields.ts'

/** Returns the user's balance and usage. Throws if the response is not a usage summary: otherwise it would be read
 * as a balance of 0, which blocks new turns. */
export async function getSubscriptionUsage(token: string): Promise<UsageSummary> {
  const answer = await callApi(token, 'GET', '/me/usage')
  if (!isRecord(answer)) throw new Error('Quillmere API answered no usage summary.')
  return normalizeSubscriptionUsageSummary(answer)
}

/** Starts a payment. `checkoutUrl` may be missing in the response, so the caller has to check it. */
export const createRechargeCheckout = async (
  token: string,
  amountUsd: number,
  method: RechargeMethod = 'card',
): Promise<{ checkoutUrl?: unknown }> =>
  fieldsOf(await callApi(token, 'POST', '/billing/recharge-checkout', { amountUsd, method }))
