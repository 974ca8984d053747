import { isRecord } from '@quillmere/domain/checks'
import type { RechargeMethod } from '@quillmere/domain/cloud-records'
import { callApi } from '../cloud/records.ts'
import { normalizeSubscriptionUsageSummary, type UsageSummary } from './usage.ts'
import { fieldsOf } from './usage-fields.ts'

/** Loads the user's balance and usage. Throws if the response is not a usage summary. Such a response would otherwise
 * be read as a balance of 0, and the user could not send prompts. */
export async function getSubscriptionUsage(token: string): Promise<UsageSummary> {
  const answer = await callApi(token, 'GET', '/me/usage')
  if (!isRecord(answer)) throw new Error('Quillmere API answered no usage summary.')
  return normalizeSubscriptionUsageSummary(answer)
}

/** Creates a payment and returns the address of its payment page. The cloud may leave out `checkoutUrl`, so the
 * caller has to check it. */
export const createRechargeCheckout = async (
  token: string,
  amountUsd: number,
  method: RechargeMethod = 'card',
): Promise<{ checkoutUrl?: unknown }> =>
  fieldsOf(await callApi(token, 'POST', '/billing/recharge-checkout', { amountUsd, method }))
