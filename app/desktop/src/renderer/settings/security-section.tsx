import KeyRound from 'lucide-solid/icons/key-round'
import Mail from 'lucide-solid/icons/mail'
import { t } from '../text/t.ts'
import { Field } from '../ui/field.tsx'
import type { PasswordChange } from './password.ts'
import { ActionButton, Actions, Section, SettingsForm } from './section.tsx'
import '../ui/form-dialog.css'

export function SecuritySection(props: { password: PasswordChange; email: string }) {
  const { form, setForm, cooldownSeconds, requesting, changing, notice, ...password } = props.password
  return (
    <Section title="securitySettings">
      <SettingsForm onSubmit={password.submitPasswordChange}>
        <Field label={t('email')} autocomplete="username" readonly value={props.email} onInput={() => {}} />
        <div class="field-with-button">
          <Field
            label={t('emailCode')}
            inputmode="numeric"
            autocomplete="one-time-code"
            value={form.code}
            onInput={(text) => {
              // First set the text exactly as typed, then only its digits. If the user types a letter, the
              // digits stay the same. Without the first step, Solid would see no change and leave the letter
              // in the field.
              setForm('code', text)
              setForm('code', text.replace(/\D/g, '').slice(0, 6))
            }}
          />
          <ActionButton
            icon={Mail}
            label={cooldownSeconds() > 0 ? `${cooldownSeconds()}s` : 'Send code'}
            busyLabel="Sending..."
            busy={requesting()}
            disabled={cooldownSeconds() > 0}
            onClick={password.requestPasswordCode}
          />
        </div>
        <Field
          label={t('newPassword')}
          type="password"
          autocomplete="new-password"
          value={form.password}
          onInput={(text) => setForm('password', text)}
        />
        <Field
          label={t('confirmNewPassword')}
          type="password"
          autocomplete="new-password"
          value={form.confirmation}
          onInput={(text) => setForm('confirmation', text)}
        />
        <Actions notice={notice()}>
          <ActionButton
            isMain
            icon={KeyRound}
            label={t('resetPassword')}
            busyLabel={t('workingEllipsis')}
            busy={changing()}
            disabled={requesting()}
          />
        </Actions>
      </SettingsForm>
    </Section>
  )
}
