import { logRendererEvent } from '../../lib/log.ts'
import type { AppStore } from '../app-store.ts'
import type { TaskRefresh } from './task-refresh.ts'

/** What a click on a card opens. Everything that has to be read for it follows later, when the page is idle. */
export function createSelection(
  app: AppStore,
  refresh: Pick<TaskRefresh, 'scheduleSelectedTaskCloudRefresh'>,
) {
  const { projects, workflows, tasks, layout, menus, taskScreen } = app

  /** Nothing of the place is left on the task screen. */
  function leavePlace(): void {
    taskScreen.setTaskOverviewOpen(false)
    app.drafts.setError(app.activeTaskId(), '')
  }

  return {
    selectProject(projectId: string): void {
      menus.resetFloatingState()
      app.screens.close()
      if (projectId === projects.active().id) return void workflows.refresh()
      leavePlace()
      projects.setActiveId(projectId)
    },
    selectWorkflow(workflowId: string): void {
      menus.resetFloatingState()
      layout.setProjectCollapsed(true)
      const previousWorkflowId = app.activeWorkflowId()
      if (workflowId === previousWorkflowId) return void workflows.refresh()
      logRendererEvent('info', 'workflow.renderer', 'workflow_select_requested', {
        requestedWorkflowId: workflowId,
        previousWorkflowId,
        currentTaskCount: tasks.items().length,
        currentTaskId: tasks.activeId(),
      })
      leavePlace()
      workflows.setActiveId(workflowId)
    },
    selectTask(taskId: string): void {
      menus.resetFloatingState()
      layout.setProjectCollapsed(true)
      // It may have gone on elsewhere.
      if (taskId === app.activeTaskId()) return void refresh.scheduleSelectedTaskCloudRefresh(taskId)
      leavePlace()
      tasks.setActiveId(taskId)
    },
  }
}
