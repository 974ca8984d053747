import type { Workflow, WorkflowInput } from '@quillmere/domain/cloud-records'
import { createSignal, Show } from 'solid-js'
import { t } from '../text/t.ts'
import { assertNoEditConflict, EditConflictPrompt } from '../ui/edit-conflict.tsx'
import { createEdited } from '../ui/edited.ts'
import { Field } from '../ui/field.tsx'
import { FormDialog } from '../ui/form-dialog.tsx'
import type { RecordDialog } from '../ui/record-dialog.ts'
import '../ui/segments.css'
import './workflow-dialog.css'

interface WorkflowDialogProps {
  dialog: RecordDialog<Workflow>
  projectRules: string
  /** Called when the user saves the workflow. Load the newest version of the workflow before calling `values`: fields
   * that the user has not edited then get the newest values, which other people may have changed. */
  onSubmit: (values: () => WorkflowInput) => void
}

/** The dialog for a new or an existing workflow. The form is created again each time the dialog opens, so that it
 * contains nothing from the last time. */
export const WorkflowDialog = (props: WorkflowDialogProps) => (
  <Show when={props.dialog.open()}>
    <OpenWorkflowDialog {...props} />
  </Show>
)

function OpenWorkflowDialog(props: WorkflowDialogProps) {
  const { dialog } = props
  const edited = dialog.editing
  const [name, setName] = createEdited(() => edited()?.name ?? '')
  const [description, setDescription, descriptionConflict] = createEdited(() => edited()?.description ?? '')
  const [workflowRules, setWorkflowRules, rulesConflict] = createEdited(() => edited()?.workflowRules ?? '')
  const [localError, setLocalError] = createSignal('')

  function submit(): void {
    const isNamed = Boolean(name().trim())
    setLocalError(isNamed ? '' : 'Name is required.')
    if (!isNamed) return
    props.onSubmit(() => {
      assertNoEditConflict(descriptionConflict, rulesConflict)
      return {
        name: name().trim(),
        description: description().trim(),
        workflowRules: workflowRules().trim(),
      }
    })
  }

  return (
    <FormDialog
      title={t(edited() ? 'editWorkflow' : 'newWorkflow')}
      error={localError() || dialog.error()}
      submitting={dialog.submitting()}
      onClose={dialog.close}
      onSubmit={submit}
    >
      <Field label="Name *" value={name()} onInput={setName} required autocomplete="off" data-autofocus />
      <label class="field">
        <span class="label">{t('workflowDescription')}</span>
        <textarea
          class="input"
          rows={4}
          placeholder={t('workflowDescriptionPlaceholder')}
          value={description()}
          onInput={(event) => setDescription(event.currentTarget.value)}
        />
        <span class="message">{t('workflowDescriptionHint')}</span>
      </label>
      <EditConflictPrompt text={descriptionConflict} />
      <RulesTabs
        workflowRules={workflowRules()}
        projectRules={props.projectRules}
        onInput={setWorkflowRules}
      />
      <EditConflictPrompt text={rulesConflict} />
    </FormDialog>
  )
}

interface RulesTabsProps {
  workflowRules: string
  projectRules: string
  onInput: (text: string) => void
}

/** Tabs with the workflow's instructions for agents and those of its project. Agents get both. Here, the project's
 * instructions can only be read. */
function RulesTabs(props: RulesTabsProps) {
  const [tab, setTab] = createSignal<'workflowRules' | 'projectRules'>('workflowRules')
  const Tab = (own: { name: 'workflowRules' | 'projectRules' }) => (
    <button type="button" role="tab" aria-selected={tab() === own.name} onClick={() => setTab(own.name)}>
      {t(own.name)}
    </button>
  )
  return (
    <div class="workflow-rules">
      <div class="segments" role="tablist" aria-label="Rules scope">
        <Tab name="workflowRules" />
        <Tab name="projectRules" />
      </div>
      <Show
        when={tab() === 'workflowRules'}
        fallback={
          <textarea
            class="input"
            rows={7}
            readonly
            aria-label={t('projectRules')}
            placeholder={t('noProjectRulesConfigured')}
            value={props.projectRules}
          />
        }
      >
        <textarea
          class="input"
          rows={7}
          aria-label={t('workflowRules')}
          placeholder={t('workflowRulesPlaceholder')}
          value={props.workflowRules}
          onInput={(event) => props.onInput(event.currentTarget.value)}
        />
      </Show>
    </div>
  )
}
