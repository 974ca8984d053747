import { onMount, Show } from 'solid-js'
import { t } from '../text/t.ts'
import type { EditConflict } from './edited.ts'

/** Throws if somebody else has changed one of the texts and the user has not chosen yet which version to keep. */
export function assertNoEditConflict(...texts: EditConflict[]): void {
  if (texts.some(({ theirs }) => theirs() !== undefined)) throw new Error(t('notSavedOverOthers'))
}

/** Returns a click handler that resolves the conflict. The clicked button disappears, so the form's "Save" button
 * gets the focus. */
const answering = (answer: () => void) => (event: { currentTarget: HTMLButtonElement }) => {
  const save = event.currentTarget.form?.querySelector<HTMLElement>('[type=submit]')
  answer()
  save?.focus()
}

/** Asks which version to keep. Shown below a text that somebody else has changed while the user was editing it. */
export const EditConflictPrompt = (props: { text: EditConflict }) => (
  <Show when={props.text.theirs() !== undefined}>
    {/* Scroll the prompt into view: it appears after a click on "Save", and its text field may be out of view. */}
    <div ref={(question) => onMount(() => question.scrollIntoView({ block: 'nearest' }))} class="field">
      <p class="message warning" role="alert">
        {t('textChangedElsewhere')}
      </p>
      <div class="choices">
        <button type="button" class="button" onClick={answering(props.text.takeTheirs)}>
          {t('takeTheirText')}
        </button>
        <button type="button" class="button" onClick={answering(props.text.keepMine)}>
          {t('keepMyText')}
        </button>
      </div>
      <textarea
        class="input"
        rows={5}
        readonly
        aria-label={t('textChangedElsewhere')}
        value={props.text.theirs()}
      />
    </div>
  </Show>
)
