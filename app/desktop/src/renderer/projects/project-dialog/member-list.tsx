import Check from 'lucide-solid/icons/check'
import Plus from 'lucide-solid/icons/plus'
import X from 'lucide-solid/icons/x'
import { For, Show } from 'solid-js'
import { escapeBidi } from '../../lib/escape-bidi.ts'
import { t } from '../../text/t.ts'
import { Field } from '../../ui/field.tsx'
import { markBidi } from '../../ui/mark-bidi.tsx'
import type { MemberEntries, MemberEntry } from './members.ts'

/** The form field for the project's members. The owner is not in the list. */
export function MemberList({ members }: { members: MemberEntries }) {
  let field!: HTMLDivElement
  const input = () => field.querySelector('input')
  const add = () => {
    members.add()
    input()?.focus()
  }
  return (
    <div class="project-members">
      <div ref={field} class="field-with-button">
        <Field
          label={t('projectMembers')}
          inputmode="email"
          spellcheck={false}
          autocomplete="off"
          placeholder="teammate@example.com"
          value={members.draft()}
          onInput={members.type}
          onKeyDown={(event) => {
            if (event.key !== 'Enter' || event.isComposing) return
            event.preventDefault()
            add()
          }}
        />
        <button
          type="button"
          class="button square"
          aria-label={t('addMember')}
          title={t('addMember')}
          onClick={add}
        >
          <Plus size={16} />
        </button>
      </div>
      <Show when={members.error()} fallback={<p class="message">{t('projectMembersHint')}</p>}>
        <p class="message error" role="alert">
          {members.error()}
        </p>
      </Show>
      <Show when={members.entries().length}>
        <ul aria-label="Project members">
          <For each={members.entries()}>
            {(entry) => (
              <li>
                <span class="cut selectable" title={escapeBidi(entry.email)}>
                  {markBidi(entry.email)}
                </span>
                <RegistrationState entry={entry} />
                <button
                  type="button"
                  aria-label={`Remove ${escapeBidi(entry.email)}`}
                  title={`Remove ${escapeBidi(entry.email)}`}
                  onClick={() => {
                    members.remove(entry.email)
                    input()?.focus()
                  }}
                >
                  <X size={12} />
                </button>
              </li>
            )}
          </For>
        </ul>
      </Show>
    </div>
  )
}

const RegistrationState = ({ entry }: { entry: MemberEntry }) => {
  if (entry.checking) return <span class="member-state">{t('checkingRegistration')}</span>
  return entry.registered ? (
    <span class="member-state registered" role="img" aria-label={t('registered')} title={t('registered')}>
      <Check size={12} />
    </span>
  ) : (
    <span class="member-state unregistered" title={entry.lookupError || t('unregistered')}>
      {t(entry.lookupError ? 'memberLookupFailed' : 'unregistered')}
    </span>
  )
}
