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

/** Range, model and button for the next summary. */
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
        {/* Not `disabled`, so that the button keeps the focus while a summary is generated. */}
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
    // Set only different values. A partly filled input has an empty value, and setting that would clear the parts
    // already entered.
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
