import X from 'lucide-solid/icons/x'
import { Show } from 'solid-js'
import { t } from '../text/t.ts'
import './list-states.css'

/** Grey boxes in place of the first records of a list. They appear only if loading takes long enough to be noticed. */
export const LoadingCards = () => (
  <div class="loading-cards" role="status" aria-label={t('loading')}>
    <div />
    <div />
    <div />
  </div>
)

/** Says why a list could not be read or changed. Pass `onRetry` if the list has nothing else to show: the message
 * then has a retry button. */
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
  /** Returns the list's rendered records. If the user pressed the button by keyboard, the first newly loaded
   * record gets the focus. */
  records?: () => Iterable<HTMLElement>
}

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
