import { createEffect, createSignal, onCleanup } from 'solid-js'
import type { CodexPhase0State } from './turns/records.ts'

/** The overview has a place beside the conversation only in a wide task screen. */
const OVERVIEW_DOCK_WIDTH = 760

/** What the task screen keeps when another task is selected. */
export function createTaskScreen() {
  const [taskOverviewOpen, setTaskOverviewOpen] = createSignal(false)
  const [codexPhase0, setCodexPhase0] = createSignal<CodexPhase0State>({ status: 'idle' })
  const [workspaceElement, bindWorkspaceRef] = createSignal<HTMLElement>()
  const [workspaceWidth, setWorkspaceWidth] = createSignal(0)

  createEffect(() => {
    const element = workspaceElement()
    if (!element) return
    const measure = () => setWorkspaceWidth(element.getBoundingClientRect().width)
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    onCleanup(() => observer.disconnect())
  })

  return {
    taskOverviewOpen,
    setTaskOverviewOpen,
    overviewDocked: () => taskOverviewOpen() && workspaceWidth() >= OVERVIEW_DOCK_WIDTH,
    workspaceWidth,
    bindWorkspaceRef,
    /** The latest start of a turn, whatever its task. */
    codexPhase0,
    setCodexPhase0,
    forgetPhase0: () => setCodexPhase0({ status: 'idle' }),
  }
}

export type TaskScreen = ReturnType<typeof createTaskScreen>
