import { createSignal } from 'solid-js'

export interface Question {
  /** The question. Text after an empty line explains it. */
  text: string
  /** Label of the button that confirms. Without a label there is nothing to decide, and the text is only
   * information. */
  confirmLabel?: string
  /** Label of the other button, if it does more than "Cancel". */
  refusal?: string
  /** True if something would be lost permanently. Enter alone does not confirm then. */
  isDestructive?: boolean
}

const [question, setQuestion] = createSignal<Question & { answer: (yes: boolean) => void }>()

/** The question that is waiting for an answer. */
export { question }

/** Asks the user for confirmation. The page keeps running meanwhile, so check that the question still applies before
 * acting. */
export const ask = (asked: Question): Promise<boolean> =>
  new Promise((settle) => {
    question()?.answer(false)
    const answer = (yes: boolean) => {
      setQuestion()
      settle(yes)
    }
    setQuestion({ ...asked, answer })
  })
