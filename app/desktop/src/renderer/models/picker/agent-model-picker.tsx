import type { AgentSelection } from '@quillmere/domain/selection'
import Bot from 'lucide-solid/icons/bot'
import Brain from 'lucide-solid/icons/brain'
import ChevronDown from 'lucide-solid/icons/chevron-down'
import { createMemo, createSignal, createUniqueId, Show } from 'solid-js'
import { Portal } from 'solid-js/web'
import type { KnownModels } from '../stored-choice.ts'
import { currentChoice } from './current-choice.ts'
import { PickerPopover } from './popover.tsx'
import './picker.css'

export interface AgentModelPickerProps {
  /** `model` and `thinkingLevel` are the choice in the format of older versions. They are used if `selection` cannot
   * be resolved. */
  model: string
  thinkingLevel: string
  selection?: AgentSelection
  models: KnownModels
  /** Set to "down" to open the picker below its button. By default it opens above. */
  menuDirection?: string
  class?: string
  buttonClass?: string
  disabled?: boolean
  ariaLabel?: string
  onAddCustomModel?: () => void
  /** Called when the user presses "Apply". The selection is a plain object, so that it can be stored and sent to the
   * main process. */
  onSelectV2: (selection: AgentSelection) => void
}

/** Lets the user choose the agent client (such as Codex), the provider, the model and the effort level. If the user
 * closes the picker without applying, the changes are lost. */
export function AgentModelPicker(props: AgentModelPickerProps) {
  let wrapper!: HTMLDivElement
  let trigger!: HTMLButtonElement
  const choiceId = createUniqueId()
  const [open, setOpen] = createSignal(false)
  const current = createMemo(() => currentChoice(props, props.models))

  return (
    <div ref={wrapper} class={`model-picker ${props.class ?? ''}`}>
      <button
        ref={trigger}
        type="button"
        class={`button model-picker-trigger ${props.buttonClass ?? ''}`}
        disabled={props.disabled}
        aria-haspopup="dialog"
        aria-expanded={open()}
        aria-label={props.ariaLabel ?? 'Agent Client, Model Provider, Model, and parameters'}
        aria-describedby={choiceId}
        onClick={() => setOpen(!open())}
      >
        <Bot size={16} data-spare="3" />
        <span id={choiceId} class="model-picker-choice">
          <span class="cut quiet" data-spare="1">
            {current().runtimeLabel}
          </span>
          <span class="cut quiet" data-spare="1">
            {current().providerLabel}
          </span>
          <span class="cut">{current().modelLabel}</span>
          <Show when={current().effortLabel}>
            <Brain size={14} data-spare="3" />
            <span class="cut">{current().effortLabel}</span>
          </Show>
        </span>
        <ChevronDown size={14} data-spare="8" />
      </button>
      <Show when={open()}>
        <Portal>
          <PickerPopover
            wrapper={wrapper}
            trigger={trigger}
            registry={props.models.registry}
            current={current().selection}
            disabled={props.disabled}
            preferredPlacement={props.menuDirection === 'down' ? 'down' : 'up'}
            onAddCustomModel={props.onAddCustomModel}
            onApply={props.onSelectV2}
            onClose={() => setOpen(false)}
          />
        </Portal>
      </Show>
    </div>
  )
}
