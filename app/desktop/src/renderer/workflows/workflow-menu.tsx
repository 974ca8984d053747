import type { Workflow } from '@quillmere/domain/cloud-records'
import Archive from 'lucide-solid/icons/archive'
import CircleCheck from 'lucide-solid/icons/circle-check'
import Lock from 'lucide-solid/icons/lock'
import Pencil from 'lucide-solid/icons/pencil'
import RotateCcw from 'lucide-solid/icons/rotate-ccw'
import Trash from 'lucide-solid/icons/trash'
import { Show } from 'solid-js'
import { t } from '../text/t.ts'
import { FloatingMenu } from '../ui/floating-menu.tsx'
import { MenuItem } from '../ui/menu.tsx'
import { workflowTitle } from './labels.ts'

export interface WorkflowMenuActions {
  onCloseWorkflowMenu: () => void
  onEditWorkflow: (workflow: Workflow) => void
  onArchiveWorkflow: (workflow: Workflow) => void
  onFinishWorkflow: (workflow: Workflow) => void
  onRestoreWorkflow: (workflow: Workflow) => void
  onDestroyWorkflow: (workflow: Workflow) => void
}

interface WorkflowMenuProps {
  workflow: Workflow
  button: HTMLElement
  actions: WorkflowMenuActions
}

export function WorkflowMenu(props: WorkflowMenuProps) {
  const status = () => props.workflow.status
  return (
    <FloatingMenu
      button={props.button}
      label={t('workflowActions', { name: workflowTitle(props.workflow) })}
      onClose={props.actions.onCloseWorkflowMenu}
    >
      <Show
        when={props.workflow.canEdit}
        fallback={<MenuItem icon={<Lock size={16} />} label={t('viewOnly')} />}
      >
        <Show when={status() === 'active'}>
          <MenuItem
            icon={<Pencil size={16} />}
            label={t('edit')}
            onChoose={() => props.actions.onEditWorkflow(props.workflow)}
          />
          <MenuItem
            icon={<Archive size={16} />}
            label={t('archive')}
            onChoose={() => props.actions.onArchiveWorkflow(props.workflow)}
          />
        </Show>
        <Show when={status() === 'active' || status() === 'archived'}>
          <MenuItem
            icon={<CircleCheck size={16} />}
            label={t('finish')}
            onChoose={() => props.actions.onFinishWorkflow(props.workflow)}
          />
        </Show>
        <Show when={status() === 'archived' || status() === 'finished'}>
          <MenuItem
            icon={<RotateCcw size={16} />}
            label={t('restore')}
            onChoose={() => props.actions.onRestoreWorkflow(props.workflow)}
          />
        </Show>
        <MenuItem
          icon={<Trash size={16} />}
          label={t('destroy')}
          class="danger"
          onChoose={() => props.actions.onDestroyWorkflow(props.workflow)}
        />
      </Show>
    </FloatingMenu>
  )
}
