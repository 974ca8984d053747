import { createStaleGuard } from '@quillmere/domain/concurrency'
import { createEffect, createMemo, createSignal, on } from 'solid-js'
import { messageOf } from '../lib/log.ts'
import { previewUsageSummary, type UsageSummary } from '../models/usage.ts'
import { getSubscriptionUsage } from '../models/usage-api.ts'
import type { SettingsDialogProps } from './sections.ts'

/** The user's balance, usage and prices, reloaded each time the dialog opens. */
export function createUsage(props: SettingsDialogProps) {
  const [read, setRead] = createSignal<UsageSummary>()
  const [loading, setLoading] = createSignal(false)
  const [error, setError] = createSignal('')
  const summary = createMemo(() => read() ?? previewUsageSummary())
  const questions = createStaleGuard()

  /** Loads the summary. After a failure the previous one is kept, so that a balance that was paid does not seem to
   * be lost. */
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
    /** Always a complete summary. Until the cloud has responded, its amounts and counts are placeholders. */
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
