import Check from 'lucide-solid/icons/check'
import { currentLanguage, languageOptions, t } from '../text/t.ts'
import { Field } from '../ui/field.tsx'
import type { Profile } from './profile.ts'
import { ActionButton, Actions, Section, SettingsForm, TabRow } from './section.tsx'

export const BasicSection = (props: { profile: Profile; email: string }) => (
  <Section title="basicSettings">
    <SettingsForm onSubmit={props.profile.saveBasicSettings}>
      <Field
        label={t('displayName')}
        autocomplete="name"
        maxlength={80}
        value={props.profile.form.values().displayName}
        onInput={(displayName) => props.profile.form.type({ displayName })}
      />
      <Field label={t('email')} readonly value={props.email} onInput={() => {}} />
      <div class="field">
        <span class="label">{t('language')}</span>
        <TabRow
          label={t('language')}
          value={currentLanguage()}
          tabs={languageOptions.map(({ value, label }) => ({ id: value, label: t(label) }))}
          disabled={props.profile.changingLanguage()}
          onChange={props.profile.updateLanguage}
        />
      </div>
      <div class="settings-card with-button">
        <div>
          <h4>{t('clearLocalCache')}</h4>
          <p class="message">{t('clearLocalCacheCopy')}</p>
        </div>
        <button type="button" class="button" disabled>
          {t('clearCache')}
        </button>
      </div>
      <Actions notice={props.profile.notice()}>
        <ActionButton
          isMain
          icon={Check}
          label={t('saveChanges')}
          busyLabel={t('saving')}
          busy={props.profile.saving()}
        />
      </Actions>
    </SettingsForm>
  </Section>
)
