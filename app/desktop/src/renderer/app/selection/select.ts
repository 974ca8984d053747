import { logRendererEvent } from '../../lib/log.ts'
import type { AppStore } from '../app-store.ts'
import type { TaskRefresh } from './task-refresh.ts'

/** Selects projects, workflows and tasks after a click on their card. Their data is loaded later, when the page is
 * idle. */
export function createSelection(
  app: AppStore,
  refresh: Pick<TaskRefresh, 'scheduleSelectedTaskCloudRefresh'>,
) {
  const { projects, workflows, tasks, layout, menus, taskScreen } = app

  /** Closes the overview and clears the composer's error before another record is opened. */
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
      // The conversation may have continued on another machine.
      if (taskId === app.activeTaskId()) return void refresh.scheduleSelectedTaskCloudRefresh(taskId)
      leavePlace()
      tasks.setActiveId(taskId)
    },
  }
}
