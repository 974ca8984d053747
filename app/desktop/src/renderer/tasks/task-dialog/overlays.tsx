import LoaderCircle from 'lucide-solid/icons/loader-circle'
import RefreshCw from 'lucide-solid/icons/refresh-cw'
import { Show } from 'solid-js'
import { t } from '../../text/t.ts'

export type TaskBranchLoadState = 'idle' | 'loading' | 'ready' | 'timeout' | 'failed'

interface BranchesProps {
  state: TaskBranchLoadState
  onRetry: () => void
}

const hasFailed = (state: TaskBranchLoadState) => state === 'timeout' || state === 'failed'

function textsOf(state: TaskBranchLoadState): [heading: string, detail: string] {
  if (state === 'timeout') return [t('taskBranchesLoadTimeout'), t('taskBranchesLoadTimeoutDetail')]
  if (state === 'failed') return [t('taskBranchesLoadFailed'), t('taskBranchesLoadFailedDetail')]
  return [t('loadingTaskBranches'), t('taskServerDataLoadingDetail')]
}

const Retry = (props: BranchesProps) => (
  <Show when={hasFailed(props.state)}>
    <button type="button" class="button" onClick={() => props.onRetry()}>
      <RefreshCw size={14} />
      {t('retry')}
    </button>
  </Show>
)

/** Covers the form of a new task until the list of the remote's branches has been loaded, or says why loading has
 * failed. */
export const BranchesOverlay = (props: BranchesProps & { error: string }) => (
  <div class="form-dialog-cover" role="status">
    <Show when={hasFailed(props.state)} fallback={<LoaderCircle class="spinner" size={20} />}>
      <RefreshCw size={20} />
    </Show>
    <strong>{textsOf(props.state)[0]}</strong>
    <p class="message selectable">{(props.state === 'failed' && props.error) || textsOf(props.state)[1]}</p>
    <Retry {...props} />
  </div>
)

/** Shown in the dialog of an existing task if the list of the remote's branches is not available. The form can be
 * used nevertheless. */
export const MissingBranches = (props: BranchesProps) => (
  <div class="missing-branches" role="status">
    <p class="message">{textsOf(props.state)[0]}</p>
    <Retry {...props} />
  </div>
)

/** Covers the form while the task is being saved and its worktree is being created. */
export const ProgressOverlay = (props: { message: string }) => (
  <div class="form-dialog-cover" role="status">
    <LoaderCircle class="spinner" size={20} />
    <strong>{props.message}</strong>
    <p class="message">{t('preparingTaskWorkspace')}</p>
  </div>
)
