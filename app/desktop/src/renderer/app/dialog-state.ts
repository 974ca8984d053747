import type { Project, Task, Workflow } from '@quillmere/domain/cloud-records'
import { createSignal } from 'solid-js'
import type { SettingsSection } from '../settings/sections.ts'
import { createRecordDialog } from '../ui/record-dialog.ts'

/** State of the page's dialogs. */
export function createDialogs() {
  const [settings, setSettings] = createSignal<SettingsSection>()
  const [about, setAbout] = createSignal(false)
  const [insufficientBalance, setInsufficientBalance] = createSignal(false)
  const project = createRecordDialog<Project>()
  const workflow = createRecordDialog<Workflow>()
  const task = createRecordDialog<Task>()
  return {
    project,
    workflow,
    task,
    /** The section that the settings dialog opens with. `undefined` while the dialog is closed. */
    settings,
    openSettings: (section: SettingsSection = 'basic') => setSettings(section),
    closeSettings: () => setSettings(),
    about,
    setAbout,
    insufficientBalance,
    showInsufficientBalanceDialog: () => setInsufficientBalance(true),
    closeInsufficientBalanceDialog: () => setInsufficientBalance(false),
  }
}
