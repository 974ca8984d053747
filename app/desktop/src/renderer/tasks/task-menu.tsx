import type { Task } from '@quillmere/domain/cloud-records'
import Archive from 'lucide-solid/icons/archive'
import CircleCheck from 'lucide-solid/icons/circle-check'
import Eye from 'lucide-solid/icons/eye'
import Lock from 'lucide-solid/icons/lock'
import Pencil from 'lucide-solid/icons/pencil'
import RotateCcw from 'lucide-solid/icons/rotate-ccw'
import Trash from 'lucide-solid/icons/trash'
import { Show } from 'solid-js'
import { t } from '../text/t.ts'
import { FloatingMenu } from '../ui/floating-menu.tsx'
import { MenuItem } from '../ui/menu.tsx'
import type { TaskListItemViewModel } from './card-model.ts'
import { PinnedToTopIcon } from './pinned-to-top-icon.tsx'
import { isOpenTaskStatus, isPinned } from './rules.ts'

/** What can be done with a task from its card. */
export interface TaskCardActions {
  onSelectTask: (taskId: string) => void
  onToggleTaskMenu: (taskId: string) => void
  onEditTask: (task: Task) => void
  onReviewTask: (task: Task) => void
  onArchiveTask: (task: Task) => void
  onFinishTask: (task: Task) => void
  onRestoreTask: (task: Task) => void
  onToggleTaskTop: (task: Task) => void
  onDestroyTask: (task: Task) => void
}

interface TaskMenuProps {
  item: TaskListItemViewModel
  button: HTMLElement
  showTopActions: boolean
  actions: TaskCardActions
}

export function TaskMenu(props: TaskMenuProps) {
  const task = () => props.item.task
  const isActive = () => task().status === 'active'
  const isReview = () => task().status === 'review'
  const isWorking = () => props.item.attentionState === 'working'
  return (
    <FloatingMenu
      button={props.button}
      label={t('taskActions')}
      onClose={() => props.actions.onToggleTaskMenu(task().id)}
    >
      <Show when={task().canEdit} fallback={<MenuItem icon={<Lock size={16} />} label={t('viewOnly')} />}>
        <Show when={props.showTopActions}>
          <MenuItem
            icon={<PinnedToTopIcon size={16} />}
            label={t(isPinned(task()) ? 'unpin' : 'top')}
            onChoose={() => props.actions.onToggleTaskTop(task())}
          />
        </Show>
        <Show when={isActive()}>
          <MenuItem
            icon={<Pencil size={16} />}
            label={t('edit')}
            title={isWorking() ? t('taskRunningEditBlocked') : undefined}
            onChoose={isWorking() ? undefined : () => props.actions.onEditTask(task())}
          />
        </Show>
        <Show when={isActive() && task().type !== 'test'}>
          <MenuItem
            icon={<Eye size={16} />}
            label={t('markReview')}
            onChoose={() => props.actions.onReviewTask(task())}
          />
        </Show>
        <Show when={isReview()}>
          <MenuItem
            icon={<RotateCcw size={16} />}
            label={t('resume')}
            onChoose={() => props.actions.onRestoreTask(task())}
          />
        </Show>
        <Show
          when={isOpenTaskStatus(task().status)}
          fallback={
            <MenuItem
              icon={<RotateCcw size={16} />}
              label={t('restore')}
              onChoose={() => props.actions.onRestoreTask(task())}
            />
          }
        >
          <MenuItem
            icon={<Archive size={16} />}
            label={t('archive')}
            onChoose={() => props.actions.onArchiveTask(task())}
          />
          <MenuItem
            icon={<CircleCheck size={16} />}
            label={t('finish')}
            onChoose={() => props.actions.onFinishTask(task())}
          />
        </Show>
        <MenuItem
          icon={<Trash size={16} />}
          label={t('destroy')}
          class="danger"
          onChoose={() => props.actions.onDestroyTask(task())}
        />
      </Show>
    </FloatingMenu>
  )
}
