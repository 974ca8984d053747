import { createComputed, createSignal, on, onCleanup, untrack } from 'solid-js'

const DRAFT_SAVE_DEBOUNCE_MS = 500

interface Options {
  taskId: () => string
  /** The draft as it was last saved. */
  saved: () => string
  /** Changes when the draft was thrown away, also one that had not been saved yet. */
  resetKey: () => number
  save: (taskId: string, text: string) => void
}

/** What is typed for the shown task. It is saved at every pause, and always under the task that it was typed for. */
export function createDraft({ taskId, saved, resetKey, save }: Options) {
  const [text, setText] = createSignal(untrack(saved))
  let lastSaved = untrack(saved)
  let timer: ReturnType<typeof setTimeout> | undefined
  let owner = untrack(taskId)

  function flush(): void {
    clearTimeout(timer)
    if (untrack(text) === lastSaved) return
    lastSaved = untrack(text)
    save(owner, lastSaved)
  }

  // Computed, not an effect: the box never shows the text of the task before.
  createComputed(
    on([taskId, saved, resetKey], ([task, stored, key], before) => {
      const isOtherTask = task !== owner
      if (isOtherTask) untrack(flush)
      owner = task
      // Its own save coming back changes nothing: the user may have typed on.
      if (!isOtherTask && key === before?.[2] && stored === lastSaved) return
      clearTimeout(timer)
      lastSaved = stored
      setText(stored)
    }),
  )
  onCleanup(flush)

  return {
    text,
    flush,
    type(next: string): void {
      setText(next)
      clearTimeout(timer)
      timer = setTimeout(flush, DRAFT_SAVE_DEBOUNCE_MS)
    },
  }
}
