import type { WorkRecord } from '@quillmere/domain/work-records'
import { createEffect, createMemo, createRoot, createSignal, on } from 'solid-js'
import { getBridge } from './bridge.ts'

/** Everything that is at work in the main process, whichever page began it, and the results that no page has taken. */
export const [works, setWorks] = createSignal<readonly WorkRecord[]>([])

/** Of a task or chat. */
export const worksOf = (taskId: string): WorkRecord[] => works().filter((work) => work.taskId === taskId)

/** Git or a set-up that changes a task's worktree now. Its prompts have to wait. */
export const treeWorkOf = (taskId: string): WorkRecord | undefined => worksOf(taskId).find(changesTree)

/** Calls `tell` for each task whose worktree has become free for its agent. */
export function onTreeFree(tell: (taskId: string) => void): void {
  const busy = createMemo(() =>
    works()
      .filter(changesTree)
      .map(({ taskId }) => taskId),
  )
  createEffect(
    on(busy, (now, before = []) => {
      for (const taskId of before) if (!now.includes(taskId)) tell(taskId)
    }),
  )
}

const changesTree = (work: WorkRecord): boolean =>
  !work.result && (work.kind === 'setup' || (work.kind === 'git' && work.operation?.action !== 'fetch'))

/** Asks once; from then on the page is told. */
export async function followWork(): Promise<void> {
  const work = getBridge()?.work
  if (!work) return
  work.onChange(setWorks)
  setWorks(await work.list())
}

/** The result is where it belongs, and the record goes. */
export const takeWork = (id: string): void => {
  getBridge()
    ?.work.take(id)
    .catch(() => {})
}

/** Answers with the record once it has its result, or with nothing when it has gone without one. */
export const endOfWork = (id: string): Promise<WorkRecord | undefined> =>
  new Promise((settle) =>
    createRoot((stop) =>
      createEffect(() => {
        const work = works().find((work) => work.id === id)
        if (work && !work.result) return
        settle(work)
        queueMicrotask(stop)
      }),
    ),
  )

/** Another one after each start of the application, which ends with its window. A page that finds its own name at what
 * an earlier one began knows that the main process can still tell of it. */
export function windowId(): string {
  const key = 'quillmere.window'
  const id = globalThis.sessionStorage?.getItem(key) ?? crypto.randomUUID()
  globalThis.sessionStorage?.setItem(key, id)
  return id
}

/** The page was loaded anew, by its user or after a crash, while the main process went on. */
export const wasLoadedAnew = (): boolean => {
  const [navigation] = performance.getEntriesByType('navigation')
  return (navigation as PerformanceNavigationTiming | undefined)?.type === 'reload'
}
