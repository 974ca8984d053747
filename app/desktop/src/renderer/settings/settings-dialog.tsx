import type { AuthSession } from '@quillmere/domain/cloud-records'
import type { CustomModelConfig, WithKeyMark } from '@quillmere/domain/custom-models'
import type { AgentRuntimeRegistry } from '@quillmere/domain/registry'
import X from 'lucide-solid/icons/x'
import { createEffect, createSignal, For, on } from 'solid-js'
import type { UsageSummary } from '../models/usage.ts'
import { t } from '../text/t.ts'
import { moveFocusInColumn } from '../ui/arrow-keys.ts'
import { Dialog } from '../ui/dialog.tsx'
import { type SettingsSection, settingsSections } from './sections.ts'
import './settings-dialog.css'

export interface SettingsDialogProps {
  open: boolean
  /** Where it opens, and where it goes when it is asked for again while it is open. */
  initialSection?: SettingsSection
  session: AuthSession
  /** What the whole page chooses its models from. */
  modelRegistry: AgentRuntimeRegistry
  /** Gets everything that was read of balance, use and prices. */
  onBillingSummaryUpdated: (summary: UsageSummary) => void
  /** Gets the session with another name, or the new one after a change of the password. It is already stored. */
  onSessionUpdated: (session: AuthSession) => void
  onCustomModelsChanged: (models: WithKeyMark<CustomModelConfig>[]) => void
  onClose: () => void
}

/** Lives as long as somebody is signed in: what was typed is still there when it opens again. */
export function SettingsDialog(props: SettingsDialogProps) {
  const [section, setSection] = createSignal<SettingsSection>('basic')
  createEffect(
    on(
      () => props.open && props.initialSection,
      (asked) => asked && setSection(asked),
    ),
  )
  let nav!: HTMLElement
  return (
    <Dialog open={props.open} onClose={props.onClose} labelledBy="settings-title" class="settings">
      <header>
        <div>
          <h2 id="settings-title">{t('settings')}</h2>
          <p>{t('settingsSubtitle')}</p>
        </div>
        <button type="button" class="icon-button" aria-label="Close settings" onClick={() => props.onClose()}>
          <X size={16} />
        </button>
      </header>
      <nav
        ref={nav}
        aria-label={t('settings')}
        onKeyDown={(event) => moveFocusInColumn(event, [...nav.querySelectorAll('button')])}
      >
        <For each={settingsSections}>
          {({ id, title, subtitle }) => (
            <button
              type="button"
              aria-current={section() === id}
              data-autofocus={section() === id || undefined}
              onClick={() => setSection(id)}
            >
              <strong>{t(title)}</strong>
              <span>{t(subtitle)}</span>
            </button>
          )}
        </For>
      </nav>
      <div class="settings-content" />
    </Dialog>
  )
}
