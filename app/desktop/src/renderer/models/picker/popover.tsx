import { type AgentRuntimeRegistry, findAgentRuntime, type ProviderModel } from '@quillmere/domain/registry'
import { type AgentSelection, resolveAgentSelection } from '@quillmere/domain/selection'
import ChevronLeft from 'lucide-solid/icons/chevron-left'
import Image from 'lucide-solid/icons/image'
import Plus from 'lucide-solid/icons/plus'
import { createMemo, createSignal, Index, onMount, Show } from 'solid-js'
import { t } from '../../text/t.ts'
import { useEscapeClose } from '../../ui/escape.ts'
import { createFloatingLayout, type Placement } from '../../ui/floating.ts'
import { tabStops } from '../../ui/focus.ts'
import { onPressOutside } from '../../ui/press-outside.ts'
import { ask } from '../../ui/question.ts'
import { agentModelReferencePrice } from '../reference-price.ts'
import {
  type AgentSelectionDraft,
  agentSelectionDraft,
  billingModeLabel,
  completeAgentSelectionDraft,
  imageRouteLabel,
  imageRouteOf,
  SELECTOR_STEPS,
  type SelectorStep,
  selectAgentRuntimeDraft,
  selectModelProviderDraft,
  selectorStepLabel,
  selectProviderModelDraft,
  updateAgentParameterDraft,
} from './draft.ts'
import { ModelParameterEditor } from './parameters.tsx'
import { SelectorColumn, SelectorOption } from './rows.tsx'

interface PickerPopoverProps {
  wrapper: HTMLElement
  trigger: HTMLElement
  registry: AgentRuntimeRegistry
  /** The selection that is in use. The picker starts with it. */
  current: AgentSelection
  /** Disables "Apply", so that the user can look at the models but cannot change the selection. */
  disabled?: boolean
  preferredPlacement: Placement
  onAddCustomModel?: () => void
  onApply: (selection: AgentSelection) => void
  onClose: () => void
}

/** Maximum window width in pixels at which the picker shows its columns one at a time. */
const NARROW_PX = 680
const isNarrow = (viewportWidth: number) => viewportWidth <= NARROW_PX

export function PickerPopover(props: PickerPopoverProps) {
  let popover!: HTMLDivElement
  const [draft, setDraft] = createSignal(agentSelectionDraft(props.current))
  const [step, setStep] = createSignal<SelectorStep>('runtime')
  const [error, setError] = createSignal('')

  const providers = () => findAgentRuntime(props.registry, draft().runtimeId)?.providers ?? []
  const provider = createMemo(() => providers().find(({ id }) => id === draft().providerId))
  const models = () => provider()?.models.filter(({ capabilities }) => capabilities.includes('agent')) ?? []
  const model = createMemo(() => provider()?.models.find(({ id }) => id === draft().modelId))

  const layout = createFloatingLayout({
    anchor: props.trigger,
    popover: () => popover,
    preferredPlacement: () => props.preferredPlacement,
    preferredWidth: (viewportWidth) => (isNarrow(viewportWidth) ? 360 : 720),
  })

  const closeToTrigger = () => {
    props.onClose()
    props.trigger.focus()
  }
  useEscapeClose(() => true, closeToTrigger)
  onPressOutside(
    () => [props.wrapper, popover],
    () => props.onClose(),
  )

  const focusStep = () => {
    const part = popover.querySelector(`[data-step="${step()}"]`)!
    const chosen = part.querySelector<HTMLElement>('[aria-pressed="true"]:not(:disabled)')
    const target = chosen ?? tabStops(part)[0] ?? tabStops(popover).at(-1)
    target?.focus({ preventScroll: true })
  }
  onMount(focusStep)

  const choose = (next: AgentSelectionDraft, nextStep: SelectorStep) => {
    setDraft(next)
    setError('')
    goTo(nextStep)
  }
  const goTo = (next: SelectorStep) => {
    setStep(next)
    // In a narrow window, the column with the focus has just been hidden, so focus the column that is shown now.
    if (isNarrow(innerWidth)) focusStep()
  }
  const chooseModel = (chosen: ProviderModel) => {
    if (chosen.availability === 'available') choose(selectProviderModelDraft(draft(), chosen), 'parameters')
  }

  const apply = async () => {
    const selection = completeAgentSelectionDraft(draft())
    if (!selection) return setError('Choose a Provider and Model before applying.')
    const result = resolveAgentSelection(props.registry, selection)
    if (!result.ok) return setError(result.error.message)
    const movesToOpenRouter =
      selection.providerId === 'openrouter' && props.current.providerId !== 'openrouter'
    if (movesToOpenRouter && !(await ask({ text: t('openRouterCostConfirm'), confirmLabel: 'Apply' }))) return
    if (props.disabled) return
    props.onApply(result.value.selection)
    closeToTrigger()
  }

  const addCustomModel = () => {
    // Focus the picker's button before the next dialog opens. That dialog remembers the focused element and focuses
    // it again when it closes, and the picker will be gone by then.
    props.trigger.focus()
    props.onAddCustomModel?.()
    props.onClose()
  }

  /** Keeps the focus inside the picker when the user presses Tab. The picker is at the end of the document, so the
   * browser would move the focus out of the page. */
  const keepTabInside = (event: KeyboardEvent) => {
    if (event.key !== 'Tab') return
    const stops = tabStops(popover)
    const [from, to] = event.shiftKey ? [stops[0], stops.at(-1)] : [stops.at(-1), stops[0]]
    if (document.activeElement !== from) return
    event.preventDefault()
    to?.focus()
  }

  // Make the picker invisible until its position is known. `opacity` is used because an element with `visibility:
  // hidden` cannot get the focus.
  const position = () => {
    const bounds = layout()
    return bounds
      ? {
          top: `${bounds.top}px`,
          left: `${bounds.left}px`,
          width: `${bounds.width}px`,
          'max-height': `${bounds.maxHeight}px`,
        }
      : { width: isNarrow(innerWidth) ? '360px' : '720px', opacity: 0 }
  }

  return (
    <div
      {...stoppedEvents}
      ref={popover}
      class="model-popover"
      role="dialog"
      aria-label="Model selection"
      data-shown-step={step()}
      data-placement={layout()?.placement}
      style={position()}
      onKeyDown={(event) => {
        event.stopPropagation()
        keepTabInside(event)
      }}
    >
      <header class="model-popover-header">
        <button
          type="button"
          class="icon-button"
          aria-label="Back"
          data-each-press
          disabled={step() === 'runtime'}
          onClick={() => goTo(SELECTOR_STEPS[SELECTOR_STEPS.indexOf(step()) - 1]!)}
        >
          <ChevronLeft size={16} />
        </button>
        <h2>{selectorStepLabel(step())}</h2>
      </header>

      <div class="selector-columns">
        <SelectorColumn step="runtime" label="Agent Client">
          <Index each={props.registry.runtimes}>
            {(runtime) => (
              <SelectorOption
                icon="runtime"
                label={runtime().label}
                detail={runtime().adapterId}
                selected={runtime().id === draft().runtimeId}
                onClick={() => choose(selectAgentRuntimeDraft(draft(), runtime().id), 'provider')}
              />
            )}
          </Index>
        </SelectorColumn>

        <SelectorColumn step="provider" label="Model Provider">
          <Index each={providers()}>
            {(row) => (
              <SelectorOption
                icon="provider"
                label={row().label}
                detail={billingModeLabel(row().billingMode)}
                status={row().availability}
                selected={row().id === draft().providerId}
                disabled={row().availability !== 'available'}
                onClick={() => choose(selectModelProviderDraft(draft(), row().id), 'model')}
              />
            )}
          </Index>
          <Show when={props.onAddCustomModel}>
            <button type="button" class="line selector-add" onClick={addCustomModel}>
              <Plus size={16} />
              {t('addThirdPartyModel')}
            </button>
          </Show>
        </SelectorColumn>

        <SelectorColumn step="model" label="Provider Model" metaLabel={t('modelReferenceCost')}>
          <Show when={provider()} fallback={<p class="selector-empty">Choose a Provider.</p>}>
            {(chosen) => (
              <Index each={models()}>
                {(row) => (
                  <SelectorOption
                    icon="model"
                    label={row().label}
                    detail={row().upstreamModelId}
                    status={row().availability}
                    selected={row().id === draft().modelId}
                    disabled={row().availability !== 'available'}
                    referencePrice={agentModelReferencePrice(props.registry, {
                      runtimeId: draft().runtimeId,
                      providerId: chosen().id,
                      modelId: row().id,
                    })}
                    onClick={() => chooseModel(row())}
                  />
                )}
              </Index>
            )}
          </Show>
        </SelectorColumn>
      </div>

      <div class="model-popover-end">
        <section class="model-parameters" data-step="parameters" aria-label="Model Parameters">
          <Show when={model()} fallback={<p class="selector-empty">Choose a Model.</p>}>
            {(chosen) => (
              <>
                <Index each={chosen().parameters} fallback={<p class="selector-empty">No parameters</p>}>
                  {(parameter) => (
                    <ModelParameterEditor
                      parameter={parameter()}
                      value={draft().parameters[parameter().id]}
                      onChange={(value) =>
                        setDraft(updateAgentParameterDraft(draft(), parameter().id, value))
                      }
                    />
                  )}
                </Index>
                <Show when={chosen().imageGeneration}>
                  {(policy) => (
                    <p class="image-route">
                      <Image size={14} />
                      <span>
                        {imageRouteLabel(imageRouteOf(props.registry, draft().runtimeId, policy()))}
                      </span>
                    </p>
                  )}
                </Show>
              </>
            )}
          </Show>
        </section>

        <footer class="model-popover-footer">
          <Show when={error()}>
            <p class="message error" role="alert">
              {error()}
            </p>
          </Show>
          <button type="button" class="button" onClick={closeToTrigger}>
            Cancel
          </button>
          <button
            type="button"
            class="button main"
            disabled={props.disabled || !completeAgentSelectionDraft(draft())}
            onClick={apply}
          >
            Apply
          </button>
        </footer>
      </div>
    </div>
  )
}

/** Stops events inside the picker. The picker is rendered at the end of the document, but Solid also passes its events
 * to the components around the picker's button, such as a dialog or a form. Those components would react to clicks
 * and keys in the picker. */
const stop = (event: Event) => event.stopPropagation()
const stoppedEvents = {
  onClick: stop,
  onDblClick: stop,
  onContextMenu: stop,
  onPointerDown: stop,
  onPointerUp: stop,
  onMouseDown: stop,
  onMouseUp: stop,
  onKeyUp: stop,
  onBeforeInput: stop,
  onInput: stop,
  onFocusIn: stop,
  onFocusOut: stop,
}
