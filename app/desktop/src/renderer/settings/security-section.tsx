import KeyRound from 'lucide-solid/icons/key-round'
import Mail from 'lucide-solid/icons/mail'
import { t } from '../text/t.ts'
import { Field } from '../ui/field.tsx'
import { SteadyLabel } from '../ui/steady-label.tsx'
import type { PasswordChange } from './password.ts'
import { Actions, Section } from './section.tsx'
import '../ui/form-dialog.css'

export function SecuritySection(props: { password: PasswordChange; email: string }) {
  const { form, setForm, cooldownSeconds, requesting, changing, notice, ...password } = props.password
  const codeLabel = () => {
    if (requesting()) return 'Sending...'
    return cooldownSeconds() > 0 ? `${cooldownSeconds()}s` : 'Send code'
  }
  return (
    <Section title="securitySettings">
      <form
        class="settings-form"
        novalidate
        onSubmit={(event) => {
          event.preventDefault()
          void password.submitPasswordChange()
        }}
      >
        <Field label={t('email')} autocomplete="username" readonly value={props.email} onInput={() => {}} />
        <div class="field-with-button">
          <Field
            label={t('emailCode')}
            inputmode="numeric"
            autocomplete="one-time-code"
            value={form.code}
            onInput={(text) => {
              // Also when nothing is left to change: the field must not keep what was refused.
              setForm('code', text)
              setForm('code', text.replace(/\D/g, '').slice(0, 6))
            }}
          />
          <button
            type="button"
            class="button"
            aria-disabled={requesting() || cooldownSeconds() > 0}
            onClick={password.requestPasswordCode}
          >
            <Mail size={16} />
            <SteadyLabel texts={['Send code', 'Sending...']} shown={codeLabel()} />
          </button>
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
          <button
            type="submit"
            class="button main"
            aria-busy={changing()}
            aria-disabled={changing() || requesting()}
          >
            <KeyRound size={16} />
            <SteadyLabel
              texts={[t('resetPassword'), t('workingEllipsis')]}
              shown={t(changing() ? 'workingEllipsis' : 'resetPassword')}
            />
          </button>
        </Actions>
      </form>
    </Section>
  )
}
