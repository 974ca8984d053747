import { createSignal } from 'solid-js'

export interface Question {
  /** What stands after an empty line explains it. */
  text: string
  /** What its button says. Without one there is nothing to decide: the user only has to know. */
  confirmLabel?: string
  /** What the other button says, if that does more than "Cancel". */
  refusal?: string
  /** Something would be gone for good: Enter alone does not do it. */
  isDestructive?: boolean
}

const [question, setQuestion] = createSignal<Question & { answer: (yes: boolean) => void }>()

/** The one that waits for its answer. */
export { question }

/** Asks the user whether to go on. The page runs on meanwhile: before acting, look whether what was asked about is still
 * so. */
export const ask = (asked: Question): Promise<boolean> =>
  new Promise((settle) => {
    question()?.answer(false)
    const answer = (yes: boolean) => {
      setQuestion()
      settle(yes)
    }
    setQuestion({ ...asked, answer })
  })
