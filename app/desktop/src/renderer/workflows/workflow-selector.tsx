import ChevronsUpDown from 'lucide-solid/icons/chevrons-up-down'
import Ellipsis from 'lucide-solid/icons/ellipsis'
import Plus from 'lucide-solid/icons/plus'
import Shuffle from 'lucide-solid/icons/shuffle'
import { createSignal, Show } from 'solid-js'
import { t } from '../text/t.ts'
import { ListError } from '../ui/list-states.tsx'
import { workflowTitle } from './labels.ts'
import { WorkflowMenu, type WorkflowMenuActions } from './workflow-menu.tsx'
import { type WorkflowListProps, WorkflowPopover } from './workflow-popover.tsx'
import '../ui/card.css'
import './workflow-selector.css'

interface WorkflowSelectorProps extends WorkflowListProps, WorkflowMenuActions {
  openMenuWorkflowId: string | null
  onToggleWorkflowMenu: (workflowId: string) => void
}

/** Names the active workflow, lets the user choose another one, and holds what can be done with it. */
export function WorkflowSelector(props: WorkflowSelectorProps) {
  let trigger!: HTMLButtonElement
  let manageButton!: HTMLButtonElement
  /** Open, and whether the focus goes to the list. */
  const [open, setOpen] = createSignal<{ focusList: boolean }>()
  const title = () => (props.activeWorkflow ? workflowTitle(props.activeWorkflow) : '')
  const manageLabel = () => (props.activeWorkflow ? t('workflowActions', { name: title() }) : t('workflows'))
  const menuOpen = () =>
    props.activeWorkflow !== undefined && props.openMenuWorkflowId === props.activeWorkflow.id

  /** All that is left to do then is to make one. */
  const hasNone = () =>
    props.canCreateWorkflow &&
    !(
      props.activeWorkflow ||
      props.workflows.length ||
      props.loading ||
      props.workflowError ||
      props.searchQuery
    )

  function openSelector(focusList: boolean): void {
    props.onCloseWorkflowMenu()
    if (hasNone()) props.onCreateWorkflow()
    else setOpen({ focusList })
  }
  function closeSelector(restoreFocus: boolean): void {
    setOpen()
    if (props.searchQuery) props.onSearchWorkflows('')
    if (restoreFocus) trigger.focus()
  }

  return (
    <div class="workflow-selector">
      <div class="workflow-bar">
        <button
          ref={trigger}
          type="button"
          class="workflow-trigger"
          aria-label={t('workflows')}
          aria-description={title()}
          aria-haspopup={hasNone() ? 'dialog' : 'listbox'}
          aria-expanded={Boolean(open())}
          title={title()}
          onClick={(event) => {
            // A press of Enter or Space counts no clicks.
            if (open()) closeSelector(false)
            else openSelector(event.detail === 0)
          }}
          onKeyDown={(event) => {
            if (event.key !== 'ArrowDown' && event.key !== 'ArrowUp') return
            event.preventDefault()
            openSelector(true)
          }}
        >
          <span class="workflow-heading">
            <Shuffle size={12} />
            {t('workflows')}
          </span>
          <span class="cut workflow-name">{title() || t(props.loading ? 'loading' : 'noWorkflows')}</span>
          <Show when={hasNone()} fallback={<ChevronsUpDown size={14} />}>
            <Plus size={14} />
          </Show>
        </button>
        <button
          ref={manageButton}
          type="button"
          class="icon-button workflow-menu-button"
          title={manageLabel()}
          aria-label={manageLabel()}
          aria-haspopup="menu"
          aria-expanded={menuOpen()}
          disabled={!props.activeWorkflow}
          onClick={() => {
            if (open()) closeSelector(false)
            if (props.activeWorkflow) props.onToggleWorkflowMenu(props.activeWorkflow.id)
          }}
        >
          <Ellipsis size={16} />
        </button>
      </div>
      {/* The popover has its own place for it. */}
      <Show when={props.workflowError && !open()}>
        <ListError message={props.workflowError} onClose={props.onCloseWorkflowError} />
      </Show>
      <Show when={open()}>
        {(opening) => (
          <WorkflowPopover {...props} trigger={trigger} opening={opening()} onClose={closeSelector} />
        )}
      </Show>
      <Show when={menuOpen() && props.activeWorkflow}>
        {(workflow) => <WorkflowMenu workflow={workflow()} button={manageButton} actions={props} />}
      </Show>
    </div>
  )
}
