import { createEffect, createRoot } from 'solid-js'
import { onTestFinished } from 'vitest'
import { type Question, question } from '../question.ts'

/** Stands for the user until the test ends: says yes to every question of the page, or what the test says. */
export function answerQuestions(answer: (question: Question) => boolean = () => true): void {
  createRoot((close) => {
    onTestFinished(close)
    createEffect(() => {
      const asked = question()
      asked?.answer(answer(asked))
    })
  })
}
