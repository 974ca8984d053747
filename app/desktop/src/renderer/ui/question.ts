import { createSignal } from 'solid-js'

export interface Question {
  /** The question. Text after an empty line is shown as an explanation. */
  text: string
  /** Label of the button that confirms. Without a label, the dialog only informs the user and has nothing to
   * confirm. */
  confirmLabel?: string
  /** Label of the button that declines. Defaults to "Cancel". */
  refusal?: string
  /** True if the confirmed action discards something permanently. The other button then gets the focus, so that Enter
   * alone does not confirm. */
  isDestructive?: boolean
}

const [question, setQuestion] = createSignal<Question & { answer: (yes: boolean) => void }>()

/** The question that the user has not answered yet. */
export { question }

/** Asks the user for confirmation, and resolves to true if they confirm. The page keeps running meanwhile, so check
 * afterwards whether the question still applies. */
export const ask = (asked: Question): Promise<boolean> =>
  new Promise((settle) => {
    question()?.answer(false)
    const answer = (yes: boolean) => {
      setQuestion()
      settle(yes)
    }
    setQuestion({ ...asked, answer })
  })
