import { createEffect, createRoot } from 'solid-js'
import { onTestFinished } from 'vitest'
import { type Question, question } from '../question.ts'

/** Answers every question that the page asks, until the test ends. The answer is yes unless `answer` returns
 * something else. */
export function answerQuestions(answer: (question: Question) => boolean = () => true): void {
  createRoot((close) => {
    onTestFinished(close)
    createEffect(() => {
      const asked = question()
      asked?.answer(answer(asked))
    })
  })
}
