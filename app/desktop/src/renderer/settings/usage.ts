import { createStaleGuard } from '@quillmere/domain/concurrency'
import { createEffect, createMemo, createSignal, on } from 'solid-js'
import { messageOf } from '../lib/log.ts'
import { previewUsageSummary, type UsageSummary } from '../models/usage.ts'
import { getSubscriptionUsage } from '../models/usage-api.ts'
import type { SettingsDialogProps } from './sections.ts'

/** Loads the user's balance, usage and prices, each time the settings dialog is opened. */
export function createUsage(props: SettingsDialogProps) {
  const [read, setRead] = createSignal<UsageSummary>()
  const [loading, setLoading] = createSignal(false)
  const [error, setError] = createSignal('')
  const summary = createMemo(() => read() ?? previewUsageSummary())
  const questions = createStaleGuard()

  /** Loads the newest values. If that fails, the old values stay visible: without them, the user might think
   * that the balance is lost. */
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
    /** The user's balance, usage and prices. Until the cloud has responded, all numbers are placeholders: check
     * `isKnown` before relying on them. */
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
