import { createEffect, createSignal, onCleanup } from 'solid-js'

/** Minimum width of the task screen, in pixels, at which the overview panel is shown beside the conversation. In a
 * narrower window, the panel covers a part of the conversation. */
const OVERVIEW_DOCK_WIDTH = 760

/** State of the task screen. It is kept when the user selects another task. */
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
