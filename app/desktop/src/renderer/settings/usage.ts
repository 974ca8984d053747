import { createStaleGuard } from '@quillmere/domain/concurrency'
import { createEffect, createMemo, createSignal, on } from 'solid-js'
import { messageOf } from '../lib/log.ts'
import { previewUsageSummary, type UsageSummary } from '../models/usage.ts'
import { getSubscriptionUsage } from '../models/usage-api.ts'
import type { SettingsDialogProps } from './sections.ts'

/** What the cloud tells of balance, use and prices, read anew whenever the dialog opens. */
export function createUsage(props: SettingsDialogProps) {
  const [read, setRead] = createSignal<UsageSummary>()
  const [loading, setLoading] = createSignal(false)
  const [error, setError] = createSignal('')
  const summary = createMemo(() => read() ?? previewUsageSummary())
  const questions = createStaleGuard()

  /** A failure leaves what is known: money that was paid must not seem to be gone. */
  async function refreshUsage(): Promise<void> {
    const isNewest = questions.begin()
    setLoading(true)
    try {
      const next = await getSubscriptionUsage(props.session.session.token)
      if (!isNewest()) return
      setRead(next)
      setError('')
      props.onBillingSummaryUpdated(next)
    } catch (error) {
      if (isNewest()) setError(messageOf(error))
      throw error
    } finally {
      if (isNewest()) setLoading(false)
    }
  }

  const retry = () => void refreshUsage().catch(() => {})
  createEffect(
    on(
      () => props.open && props.session.session.token,
      (token) => token && retry(),
    ),
  )

  return {
    /** Complete at all times. Until the cloud has answered, its amounts and counts mean nothing. */
    summary,
    isKnown: () => read() !== undefined,
    loading,
    error,
    closeError: () => setError(''),
    refreshUsage,
    retry,
  }
}

export type Usage = ReturnType<typeof createUsage>
