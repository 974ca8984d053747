import Sparkles from 'lucide-solid/icons/sparkles'
import { createEffect, Show } from 'solid-js'
import { hasSelectableAgentModel } from '../models/lookup.ts'
import { AgentModelPicker } from '../models/picker/agent-model-picker.tsx'
import type { KnownModels } from '../models/stored-choice.ts'
import { t } from '../text/t.ts'
import type { DailySummaryController } from './controller.ts'

interface ToolbarProps {
  summary: DailySummaryController
  models: KnownModels
}

/** The controls for the next summary: its range, its model, and the button that starts it. */
export function Toolbar(props: ToolbarProps) {
  const { summary } = props
  return (
    <div class="summary-toolbar">
      <MomentInput
        label={t('dailySummaryStartTime')}
        value={summary.inputs().start}
        onInput={summary.updateRangeStart}
      />
      <MomentInput
        label={t('dailySummaryEndTime')}
        value={summary.inputs().end}
        onInput={summary.updateRangeEnd}
      />
      <fieldset class="summary-quick-ranges" aria-label={t('dailySummaryQuickRanges')}>
        <button type="button" class="button" onClick={() => summary.selectRelativeRange(1)}>
          {t('dailySummaryPast1d')}
        </button>
        <button type="button" class="button" onClick={() => summary.selectRelativeRange(3)}>
          {t('dailySummaryPast3d')}
        </button>
      </fieldset>
      <div class="summary-order">
        <AgentModelPicker
          model={summary.choice().model}
          thinkingLevel={summary.choice().thinkingLevel}
          selection={summary.choice().selection}
          models={props.models}
          menuDirection="down"
          ariaLabel={t('dailySummaryModel')}
          disabled={!hasSelectableAgentModel(props.models.registry)}
          onSelectV2={summary.selectSummaryModelV2}
        />
        {/* `aria-disabled` and not `disabled`: a disabled button would lose the focus while the summary is being
            generated. */}
        <button
          type="button"
          class="button main"
          aria-disabled={!summary.canGenerate()}
          onClick={summary.generate}
        >
          <Sparkles size={14} />
          {t('dailySummaryGenerate')}
        </button>
      </div>
      <Show when={summary.notice()}>
        <p class="message warning selectable" role="alert">
          {summary.notice()}
        </p>
      </Show>
    </div>
  )
}

interface MomentInputProps {
  label: string
  value: string
  onInput: (value: string) => void
}

function MomentInput(props: MomentInputProps) {
  let input!: HTMLInputElement
  createEffect(() => {
    // Set the value only if it differs. While the user has filled in only a part of the input, its value is empty.
    // Setting it to an empty text would then delete that part.
    if (input.value !== props.value) input.value = props.value
  })
  return (
    <label class="summary-moment">
      <span>{props.label}</span>
      <input
        ref={input}
        type="datetime-local"
        class="input"
        onInput={(event) => props.onInput(event.currentTarget.value)}
      />
    </label>
  )
}
