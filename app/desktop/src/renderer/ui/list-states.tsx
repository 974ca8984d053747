import X from 'lucide-solid/icons/x'
import { Show } from 'solid-js'
import { t } from '../text/t.ts'
import './list-states.css'

/** Stands where the first records of a list will be, once loading takes long enough to be seen. */
export const LoadingCards = () => (
  <div class="loading-cards" role="status" aria-label={t('loading')}>
    <div />
    <div />
    <div />
  </div>
)

/** Why a list could not be read or changed. Where it shows nothing else, trying again is offered. */
export const ListError = (props: { message: string; onRetry?: () => void; onClose: () => void }) => (
  <div class="list-error" role="alert">
    <p class="message error selectable">{props.message}</p>
    <button
      type="button"
      class="icon-button small"
      aria-label={t('close')}
      title={t('close')}
      onClick={() => props.onClose()}
    >
      <X size={14} />
    </button>
    <Show when={props.onRetry}>
      <button type="button" class="button" onClick={() => props.onRetry?.()}>
        {t('retry')}
      </button>
    </Show>
  </div>
)

interface LoadMoreProps {
  loading: boolean
  onLoadMore: () => void | Promise<void>
  /** The records above the button. Who loads more by the keyboard goes on at the first new one. */
  records?: () => Iterable<HTMLElement>
}

/** The button for the next page. */
export function LoadMoreButton(props: LoadMoreProps) {
  async function loadMore(button: HTMLElement): Promise<void> {
    const records = () => [...(props.records?.() ?? [])]
    const last = records().at(-1)
    const byKeyboard = button.matches(':focus-visible')
    await props.onLoadMore()
    const now = records()
    if (byKeyboard && last) now[now.indexOf(last) + 1]?.focus()
  }
  return (
    <button
      type="button"
      class="button quiet load-more"
      aria-disabled={props.loading}
      onClick={({ currentTarget }) => {
        if (!props.loading) void loadMore(currentTarget)
      }}
    >
      {t(props.loading ? 'loading' : 'loadMore')}
    </button>
  )
}
