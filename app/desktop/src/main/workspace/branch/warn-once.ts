/** Warnings that were shown in each task since its last successful push. A warning shown in one task must appear again
 * in another, where the user has not read it. */
const shownWarnings = new Map<string | undefined, string[]>()

/** Fails with a warning the first time, so that the user reads it. If the user then tries again, they have agreed.
 * `choice` says what the user can do. */
export function warnOnce(taskId: string | undefined, warning: string, choice: string): void {
  const shown = shownWarnings.get(taskId) ?? []
  if (shown.includes(warning)) return
  shownWarnings.set(taskId, [...shown, warning])
  throw new Error(`${warning} ${choice}`)
}

/** Makes a task's warnings appear again. Call this after a successful push: if a colleague then does the same once more,
 * the user has not agreed to that. */
export const forgetWarnings = (taskId: string | undefined) => shownWarnings.delete(taskId)
