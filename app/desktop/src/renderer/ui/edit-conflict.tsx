import { onMount, Show } from 'solid-js'
import { t } from '../text/t.ts'
import type { EditConflict } from './edited.ts'

/** Fails while the user has not said which text is to stay. */
export function assertNoEditConflict(...texts: EditConflict[]): void {
  if (texts.some(({ theirs }) => theirs() !== undefined)) throw new Error(t('notSavedOverOthers'))
}

/** The pressed button goes with the question; what is left to do is to save. */
const answering = (answer: () => void) => (event: { currentTarget: HTMLButtonElement }) => {
  const save = event.currentTarget.form?.querySelector<HTMLElement>('[type=submit]')
  answer()
  save?.focus()
}

/** Below a text that was changed elsewhere meanwhile. */
export const EditConflictPrompt = (props: { text: EditConflict }) => (
  <Show when={props.text.theirs() !== undefined}>
    {/* It comes with a press on "Save", and the text may stand further down. */}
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
