import X from 'lucide-solid/icons/x'
import { createComputed, createEffect, createSignal, For, type JSX, on } from 'solid-js'
import { t } from '../text/t.ts'
import { moveFocusInColumn } from '../ui/arrow-keys.ts'
import { Dialog } from '../ui/dialog.tsx'
import { BasicSection } from './basic-section.tsx'
import { createBillingChoices } from './billing-choices.tsx'
import { BillsSection } from './bills-section.tsx'
import { createCustomModels } from './custom-models.ts'
import { CustomModelsSection } from './custom-models-section.tsx'
import { createLocalModels } from './local-models.ts'
import { LocalModelsSection } from './local-models-section.tsx'
import { createPasswordChange } from './password.ts'
import { PricingSection } from './pricing-section.tsx'
import { createProfile } from './profile.ts'
import { createRecharge } from './recharge.ts'
import { RechargeSection } from './recharge-section.tsx'
import { type SettingsDialogProps, type SettingsSection, settingsSections } from './sections.ts'
import { SecuritySection } from './security-section.tsx'
import { createUsage } from './usage.ts'
import './settings-dialog.css'

/** The settings dialog. It is created once after sign-in and not each time it opens, so that typed text is still
 * there when the user opens it again. */
export function SettingsDialog(props: SettingsDialogProps) {
  const [section, setSection] = createSignal<SettingsSection>('basic')
  // Select the section before the dialog is rendered. The dialog then focuses the entry of this section in its
  // navigation.
  createComputed(
    on(
      () => props.open && props.initialSection,
      (asked) => asked && setSection(asked),
    ),
  )
  const content = createSections(props)

  /** The sections that the user has seen since the dialog was opened. The data of a section is loaded when it is
   * shown for the first time. */
  const shown = new Set<SettingsSection>()
  createEffect(() => {
    if (!props.open) return shown.clear()
    if (shown.has(section())) return
    shown.add(section())
    content.load(section())
  })

  return (
    <Dialog open={props.open} onClose={props.onClose} labelledBy="settings-title" class="settings">
      <header class="dialog-head">
        <div>
          <h2 id="settings-title">{t('settings')}</h2>
          <p class="message">{t('settingsSubtitle')}</p>
        </div>
        <button
          type="button"
          class="icon-button"
          title={t('close')}
          aria-label="Close settings"
          onClick={() => props.onClose()}
        >
          <X size={16} />
        </button>
      </header>
      <Navigation section={section()} onChoose={setSection} />
      {content.views[section()]()}
    </Dialog>
  )
}

/** Creates the state of all sections. It is kept while a section is not shown. */
function createSections(props: SettingsDialogProps) {
  const profile = createProfile(props)
  const password = createPasswordChange(props)
  const usage = createUsage(props)
  const bills = createBillingChoices(() => props.modelRegistry)
  const prices = createBillingChoices(() => props.modelRegistry)
  const recharge = createRecharge(props, usage, bills.currency)
  const localModels = createLocalModels()
  const customModels = createCustomModels(props)
  const email = () => props.session.user.email
  const views: Record<SettingsSection, () => JSX.Element> = {
    basic: () => <BasicSection profile={profile} email={email()} />,
    security: () => <SecuritySection password={password} email={email()} />,
    billing: () => <BillsSection usage={usage} choices={bills} />,
    recharge: () => <RechargeSection recharge={recharge} usage={usage} currency={bills.currency()} />,
    pricing: () => <PricingSection usage={usage} choices={prices} />,
    'local-models': () => <LocalModelsSection localModels={localModels} />,
    models: () => <CustomModelsSection customModels={customModels} registry={props.modelRegistry} />,
  }
  return {
    views,
    load(section: SettingsSection): void {
      if (section === 'local-models') void localModels.load()
      if (section === 'models') void customModels.load()
    },
  }
}

interface NavigationProps {
  section: SettingsSection
  onChoose: (section: SettingsSection) => void
}

function Navigation(props: NavigationProps) {
  let nav!: HTMLElement
  return (
    <nav
      ref={nav}
      aria-label={t('settings')}
      onKeyDown={(event) => moveFocusInColumn(event, [...nav.querySelectorAll('button')])}
    >
      <For each={settingsSections}>
        {({ id, title, subtitle }) => (
          <button
            type="button"
            class="line settings-entry"
            aria-current={props.section === id}
            data-autofocus={props.section === id || undefined}
            onClick={() => props.onChoose(id)}
          >
            <strong>{t(title)}</strong>
            <span>{t(subtitle)}</span>
          </button>
        )}
      </For>
    </nav>
  )
}
