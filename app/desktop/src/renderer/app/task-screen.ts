import { createEffect, createSignal, onCleanup } from 'solid-js'

/** The overview has a place beside the conversation only in a wide task screen. */
const OVERVIEW_DOCK_WIDTH = 760

/** What the task screen keeps when another task is selected. */
export function createTaskScreen() {
  const [taskOverviewOpen, setTaskOverviewOpen] = createSignal(false)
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
  }
}
