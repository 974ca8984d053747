import { onCleanup, Show } from 'solid-js'
import { t } from '../text/t.ts'
import { Dialog } from './dialog.tsx'
import { question } from './question.ts'
import './question-dialog.css'

/** Shows what `ask` asks. One for the whole page. */
export function QuestionDialog() {
  onCleanup(() => question()?.answer(false))
  return (
    <Show when={question()} keyed>
      {({ text, deed, refusal, loses = false, answer }) => {
        const [asked, explanation] = text.split('\n\n')
        return (
          <Dialog
            open
            isAlert
            class="question"
            labelledBy="question-text"
            describedBy={explanation && 'question-explanation'}
            onClose={() => answer(false)}
          >
            <p id="question-text">{asked}</p>
            <Show when={explanation}>
              <p id="question-explanation">{explanation}</p>
            </Show>
            <footer class="dialog-foot">
              <button
                type="button"
                class="button"
                data-autofocus={!deed || loses || undefined}
                onClick={() => answer(false)}
              >
                {refusal ?? t(deed ? 'cancel' : 'close')}
              </button>
              <Show when={deed}>
                <button
                  type="button"
                  class="button main"
                  classList={{ danger: loses }}
                  data-autofocus={!loses || undefined}
                  // The key that has opened the question may still be down.
                  onKeyDown={(event) => event.repeat && event.preventDefault()}
                  onClick={() => answer(true)}
                >
                  {deed}
                </button>
              </Show>
            </footer>
          </Dialog>
        )
      }}
    </Show>
  )
}
