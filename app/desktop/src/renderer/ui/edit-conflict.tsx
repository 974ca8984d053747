import { onMount, Show } from 'solid-js'
import { t } from '../text/t.ts'
import type { EditConflict } from './edited.ts'

/** Throws if the user has not yet chosen which text to keep. */
export function assertNoEditConflict(...texts: EditConflict[]): void {
  if (texts.some(({ theirs }) => theirs() !== undefined)) throw new Error(t('notSavedOverOthers'))
}

/** Resolves the conflict and focuses the "Save" button, because the pressed button disappears. */
const answering = (answer: () => void) => (event: { currentTarget: HTMLButtonElement }) => {
  const save = event.currentTarget.form?.querySelector<HTMLElement>('[type=submit]')
  answer()
  save?.focus()
}

/** Shown below a text that somebody else has changed while the user was editing it. */
export const EditConflictPrompt = (props: { text: EditConflict }) => (
  <Show when={props.text.theirs() !== undefined}>
    {/* Scroll into view: the prompt appears after a press on "Save", and the text may be further down. */}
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
