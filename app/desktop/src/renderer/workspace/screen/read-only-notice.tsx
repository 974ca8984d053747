import { t } from '../../text/t.ts'
import type { TaskWorkspaceProps } from './props.ts'
import type { TaskWorkspaceState } from './state.ts'

const closedTask = {
  review: {
    title: 'Task in review',
    message: 'Resume this task from the task card menu before continuing agent interaction.',
  },
  finished: {
    title: 'Task finished',
    message: 'Restore this task from the task card menu before continuing agent interaction.',
  },
  archived: {
    title: 'Task archived',
    message: 'Restore this task from the task card menu before continuing agent interaction.',
  },
}

interface ReadOnlyNoticeProps {
  screen: TaskWorkspaceProps
  state: TaskWorkspaceState
}

/** Says why the user cannot change the task, and what would make that possible. */
export function ReadOnlyNotice({ screen, state }: ReadOnlyNoticeProps) {
  const notice = () => {
    const status = screen.task?.status
    if (state.isExternalViewer())
      return {
        title: t('viewOnly'),
        message: t('taskViewOnlyOwnerMessage', { owner: state.taskOwnerLabel() }),
      }
    if (status === 'review' || status === 'finished' || status === 'archived') return closedTask[status]
    return { ...closedTask.archived, title: `Task ${status}` }
  }
  return (
    <p class="read-only-notice" role="status">
      <strong>{notice().title}</strong> {notice().message}
    </p>
  )
}
