import { createEffect, createRoot } from 'solid-js'
import { onTestFinished } from 'vitest'
import { type Question, question } from '../question.ts'

/** Answers every question of the page until the test ends: with yes, or with the result of `answer`. */
export function answerQuestions(answer: (question: Question) => boolean = () => true): void {
  createRoot((close) => {
    onTestFinished(close)
    createEffect(() => {
      const asked = question()
      asked?.answer(answer(asked))
    })
  })
}
