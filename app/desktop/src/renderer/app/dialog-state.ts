import type { Project, Task, Workflow } from '@quillmere/domain/cloud-records'
import { createSignal } from 'solid-js'
import type { SettingsSection } from '../settings/sections.ts'
import { createRecordDialog } from '../ui/record-dialog.ts'

/** Tracks which dialogs are open, and what they show. */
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
    /** The section of the settings dialog that is shown first. `undefined` while the dialog is closed. */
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
