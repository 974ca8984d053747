import LoaderCircle from 'lucide-solid/icons/loader-circle'
import RefreshCw from 'lucide-solid/icons/refresh-cw'
import { Show } from 'solid-js'
import { t } from '../../text/t.ts'

export type TaskBranchLoadState = 'idle' | 'loading' | 'ready' | 'timeout' | 'failed'

/** Over the fields until the branches of the project are there. */
export function BranchesCover(props: { state: TaskBranchLoadState; error: string; onRetry: () => void }) {
  const hasFailed = () => props.state === 'timeout' || props.state === 'failed'
  const texts = () => {
    if (props.state === 'timeout')
      return [t('taskBranchesLoadTimeout'), t('taskBranchesLoadTimeoutDetail')] as const
    if (props.state === 'failed')
      return [t('taskBranchesLoadFailed'), props.error || t('taskBranchesLoadFailedDetail')] as const
    return [t('loadingTaskBranches'), t('taskServerDataLoadingDetail')] as const
  }
  return (
    <div class="form-dialog-cover" role="status">
      <Show when={!hasFailed()}>
        <LoaderCircle class="spinner" size={20} />
      </Show>
      <strong>{texts()[0]}</strong>
      <p class="message selectable">{texts()[1]}</p>
      <Show when={hasFailed()}>
        <button type="button" class="button" onClick={() => props.onRetry()}>
          <RefreshCw size={14} />
          {t('retry')}
        </button>
      </Show>
    </div>
  )
}

/** Over the fields while the task and its worktree are made. */
export const ProgressCover = (props: { message: string }) => (
  <div class="form-dialog-cover" role="status">
    <LoaderCircle class="spinner" size={20} />
    <strong>{props.message}</strong>
    <p class="message">{t('preparingTaskWorkspace')}</p>
  </div>
)
