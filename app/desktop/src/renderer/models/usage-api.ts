import { isRecord } from '@quillmere/domain/checks'
import type { RechargeMethod } from '@quillmere/domain/cloud-records'
import { callApi } from '../cloud/records.ts'
import { normalizeSubscriptionUsageSummary, type UsageSummary } from './usage.ts'
import { fieldsOf } from './usage-fields.ts'

/** Fails on an answer that is no summary at all: read as one, it would show a balance of 0 and block work. */
export async function getSubscriptionUsage(token: string): Promise<UsageSummary> {
  const answer = await callApi(token, 'GET', '/me/usage')
  if (!isRecord(answer)) throw new Error('Quillmere API answered no usage summary.')
  return normalizeSubscriptionUsageSummary(answer)
}

/** Asks for a payment page. The caller tests `checkoutUrl`, which may be missing from the answer. */
export const createRechargeCheckout = async (
  token: string,
  amountUsd: number,
  method: RechargeMethod = 'card',
): Promise<{ checkoutUrl?: unknown }> =>
  fieldsOf(await callApi(token, 'POST', '/billing/recharge-checkout', { amountUsd, method }))
