import { createSignal, createUniqueId, Show } from 'solid-js'
import { MarkdownMessage } from '../../conversation/markdown-message.tsx'
import { t } from '../../text/t.ts'
import { DEFAULT_PROJECT_RULES } from './sample-rules.ts'

interface RulesEditorProps {
  rules: string
  /** True if the user can insert sample instructions while the field is empty. */
  offersSample: boolean
  onInput: (rules: string) => void
}

/** A field for instructions to the agents, in Markdown, with a preview. The instructions apply to all tasks
 * of a project or a workflow. */
export function RulesEditor(props: RulesEditorProps) {
  const [tab, setTab] = createSignal<'edit' | 'preview'>('edit')
  const labelId = createUniqueId()
  const Tab = (own: { name: 'edit' | 'preview' }) => (
    <button type="button" role="tab" aria-selected={tab() === own.name} onClick={() => setTab(own.name)}>
      {t(own.name)}
    </button>
  )
  return (
    <div class="field project-rules">
      <div class="project-rules-bar">
        <span class="label" id={labelId}>
          {t('projectRules')}
        </span>
        <Show when={props.offersSample}>
          <button
            type="button"
            class="button quiet"
            aria-disabled={Boolean(props.rules.trim())}
            onClick={() => {
              if (!props.rules.trim()) props.onInput(DEFAULT_PROJECT_RULES)
            }}
          >
            {t('generateSampleRules')}
          </button>
        </Show>
        <div class="segments" role="tablist" aria-labelledby={labelId}>
          <Tab name="edit" />
          <Tab name="preview" />
        </div>
      </div>
      <Show
        when={tab() === 'preview'}
        fallback={
          <textarea
            class="input"
            rows={7}
            aria-labelledby={labelId}
            placeholder={t('projectRulesPlaceholder')}
            value={props.rules}
            onInput={(event) => props.onInput(event.currentTarget.value)}
          />
        }
      >
        <section class="project-rules-preview" aria-labelledby={labelId}>
          <Show when={props.rules.trim()} fallback={<p class="message">{t('noProjectRules')}</p>}>
            <MarkdownMessage content={props.rules} />
          </Show>
        </section>
      </Show>
    </div>
  )
}
