import X from 'lucide-solid/icons/x'
import { type JSX, Show } from 'solid-js'
import { t } from '../text/t.ts'
import './side-panel.css'

interface SidePanelProps {
  title: string
  /** Buttons next to the title. */
  actions?: JSX.Element
  onClose?: () => void
  children: JSX.Element
}

/** A panel beside the conversation, such as the list of changed files. */
export const SidePanel = (props: SidePanelProps) => (
  <aside class="pane side-panel" aria-label={props.title}>
    <header class="bar">
      <h2 class="cut">{props.title}</h2>
      {props.actions}
      <Show when={props.onClose}>{(onClose) => <TaskPanelCloseButton onClose={onClose()} />}</Show>
    </header>
    {props.children}
  </aside>
)

const TaskPanelCloseButton = (props: { onClose: () => void }) => (
  <button
    type="button"
    class="icon-button"
    title={t('closePanel')}
    aria-label={t('closePanel')}
    onClick={() => props.onClose()}
  >
    <X size={15} />
  </button>
)
