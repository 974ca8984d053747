import UserPlus from 'lucide-solid/icons/user-plus'
import { createSignal, For } from 'solid-js'
import { createStore } from 'solid-js/store'
import { AgentModelPicker } from '../models/picker/agent-model-picker.tsx'
import { t } from '../text/t.ts'
import { Field } from '../ui/field.tsx'
import { FormDialog } from '../ui/form-dialog.tsx'
import {
  ROLE_PRESETS,
  type RolePresetId,
  rolePresetInstructions,
  rolePresetLabel,
  type StrikeTeamRole,
} from './roles.ts'
import type { StrikeTeamPageProps } from './team.ts'

interface RoleDialogProps {
  page: StrikeTeamPageProps
  onCreate: (role: Pick<StrikeTeamRole, 'name' | 'presetId' | 'instructions' | 'selection'>) => void
  onClose: () => void
}

export function RoleDialog(props: RoleDialogProps) {
  const presetFields = (presetId: RolePresetId) => ({
    name: rolePresetLabel(presetId),
    instructions: rolePresetInstructions(presetId),
  })
  const [form, setForm] = createStore({ presetId: 'product' as RolePresetId, ...presetFields('product') })
  const [selection, setSelection] = createSignal(props.page.selection)

  /** Selects a preset and fills in its name and instructions. If the user has changed one of these texts, that text
   * stays. */
  const updateRolePreset = (presetId: RolePresetId) => {
    const before = presetFields(form.presetId)
    const next = presetFields(presetId)
    const follows = (field: 'name' | 'instructions') =>
      !form[field].trim() || form[field] === before[field] ? next[field] : form[field]
    setForm({ presetId, name: follows('name'), instructions: follows('instructions') })
  }
  const createRole = () => {
    props.onCreate({
      presetId: form.presetId,
      name: form.name.trim(),
      instructions: form.instructions.trim(),
      selection: selection(),
    })
    props.onClose()
  }
  return (
    <FormDialog
      title={t('strikeTeamAddRole')}
      subject={props.page.sessionTitle}
      closeLabel={t('close')}
      error=""
      submitting={false}
      saveLabel={t('strikeTeamCreateRole')}
      saveIcon={<UserPlus size={14} />}
      saveDisabled={!form.name.trim() || !form.instructions.trim()}
      onClose={props.onClose}
      onSubmit={createRole}
    >
      <Field
        label={t('strikeTeamRoleName')}
        placeholder={t('strikeTeamRoleNamePlaceholder')}
        data-autofocus
        value={form.name}
        onInput={(name) => setForm({ name })}
      />
      <label class="field">
        <span class="label">{t('strikeTeamRolePreset')}</span>
        <select
          class="input"
          onChange={(event) => updateRolePreset(event.currentTarget.value as RolePresetId)}
        >
          <For each={ROLE_PRESETS}>{({ id, label }) => <option value={id}>{t(label)}</option>}</For>
        </select>
      </label>
      <label class="field">
        <span class="label">{t('strikeTeamRoleInstructions')}</span>
        <textarea
          class="input"
          rows={5}
          placeholder={t('strikeTeamRoleInstructionsPlaceholder')}
          value={form.instructions}
          onInput={(event) => setForm({ instructions: event.currentTarget.value })}
        />
      </label>
      <div class="field">
        <span class="label">{t('strikeTeamRoleModel')}</span>
        <AgentModelPicker
          model={selection().modelId}
          thinkingLevel={String(selection().parameters.effort ?? 'medium')}
          selection={selection()}
          models={props.page.models}
          menuDirection="down"
          ariaLabel={t('strikeTeamRoleModel')}
          onAddCustomModel={props.page.onOpenCustomModelSettings}
          onSelectV2={setSelection}
        />
      </div>
    </FormDialog>
  )
}
