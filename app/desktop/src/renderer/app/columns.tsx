import { ProjectColumn } from '../projects/project-column.tsx'
import type { AccountProps } from '../shell/panel-footer.tsx'
import { TaskColumn } from '../tasks/task-column.tsx'
import { WorkflowSelector } from '../workflows/workflow-selector.tsx'
import type { Page } from './page.ts'
import type { Work } from './work.ts'

interface ColumnsProps {
  page: Page
  work: Work
}

export function Projects(props: ColumnsProps & { account: AccountProps }) {
  const { page, work } = props
  const { projects, menus, cardMotion } = page
  const { projectActions } = work
  return (
    <ProjectColumn
      layout={page.layout}
      account={props.account}
      showStageBadge={page.isStage()}
      projects={projects.items()}
      activeProjectId={projects.activeId()}
      searchQuery={projects.query()}
      loading={projects.loading()}
      loadingMore={projects.loadingMore()}
      hasMore={projects.hasMore()}
      outdated={projects.outdated()}
      projectError={projects.error()}
      openMenuProjectId={menus.openCard('project')}
      reviewTaskAttentionByProject={work.attention.reviewTaskAttentionByProject()}
      motionProjectId={cardMotion.project()?.id}
      motionAction={cardMotion.project()?.action}
      onSelectProject={work.selection.selectProject}
      onSearchProjects={projects.setQuery}
      onRefreshProjects={projects.refresh}
      onLoadMoreProjects={projects.loadMore}
      onCloseProjectError={() => projects.setError('')}
      onOpenNewProject={projectActions.openNewProjectDialog}
      onToggleProjectMenu={(id) => menus.toggleCard('project', id)}
      onEditProject={projectActions.openEditProject}
      onArchiveProject={projectActions.archiveProject}
      onRestoreProject={projectActions.restoreProject}
      onDestroyProject={projectActions.destroyProject}
      onLeaveProject={projectActions.leaveProject}
    />
  )
}

function Workflows({ page, work }: ColumnsProps) {
  const { projects, workflows, menus } = page
  const { workflowActions } = work
  const isComing = () => projects.loading() && !projects.activeId()
  return (
    <WorkflowSelector
      workflows={workflows.items()}
      activeWorkflow={workflows.active()}
      activeWorkflowId={page.activeWorkflowId()}
      loading={workflows.loading() || isComing()}
      loadingMore={workflows.loadingMore()}
      hasMore={workflows.hasMore()}
      outdated={workflows.outdated()}
      searchQuery={workflows.query()}
      canCreateWorkflow={projects.active().id !== '' && !projects.active().isArchived}
      workflowError={workflows.error()}
      openMenuWorkflowId={menus.openCard('workflow')}
      reviewTaskAttentionByWorkflow={work.attention.reviewTaskAttentionByWorkflow()}
      onSelectWorkflow={work.selection.selectWorkflow}
      onSearchWorkflows={workflows.setQuery}
      onRefreshWorkflows={workflows.refresh}
      onLoadMoreWorkflows={workflows.loadMore}
      onCloseWorkflowError={() => workflows.setError('')}
      onCreateWorkflow={workflowActions.startCreateWorkflow}
      onToggleWorkflowMenu={(id) => menus.toggleCard('workflow', id)}
      onCloseWorkflowMenu={menus.resetFloatingState}
      onEditWorkflow={workflowActions.openEditWorkflow}
      onArchiveWorkflow={workflowActions.archiveWorkflow}
      onFinishWorkflow={workflowActions.finishWorkflow}
      onRestoreWorkflow={workflowActions.restoreWorkflow}
      onDestroyWorkflow={workflowActions.destroyWorkflow}
    />
  )
}

export function Tasks({ page, work }: ColumnsProps) {
  const { session, projects, workflows, tasks, menus, cardMotion, taskRecords } = page
  const { taskActions, taskDialog } = work
  /** Nobody knows yet what there is. */
  const isComing = () => (projects.loading() || workflows.loading()) && !page.activeWorkflowId()
  const canCreateTask = () => !projects.active().isArchived && workflows.active()?.status === 'active'
  return (
    <TaskColumn
      layout={page.layout}
      workflowSelector={<Workflows page={page} work={work} />}
      listKey={[
        projects.activeId(),
        page.activeWorkflowId(),
        tasks.filter(),
        tasks.statusFilter(),
        tasks.query(),
      ].join(':')}
      tasks={tasks.items()}
      activeTaskId={tasks.activeId()}
      currentUserId={session.userId()}
      taskFilter={tasks.filter()}
      taskStatusFilter={tasks.statusFilter()}
      searchQuery={tasks.query()}
      loading={tasks.loading() || isComing()}
      loadingMore={tasks.loadingMore()}
      hasMore={tasks.hasMore()}
      outdated={tasks.outdated()}
      taskError={tasks.error()}
      taskAgentStatuses={work.attention.taskRuntimeAgentStatuses()}
      pendingTaskPrompts={taskRecords.taskTurnRuntimeByTask.all()}
      taskReviewNotices={taskRecords.taskReviewNotices.all()}
      taskGitInfo={page.taskGitInfo.items()}
      taskWorkspaceBindings={page.workspaceBindings.bindings()}
      canCreateTask={canCreateTask()}
      workflowRequired={!workflows.active()}
      openMenuTaskId={menus.openCard('task')}
      motionTaskId={cardMotion.task()?.id}
      motionAction={cardMotion.task()?.action}
      onSetTaskFilter={tasks.setFilter}
      onSetTaskStatusFilter={tasks.setStatusFilter}
      onSearchTasks={tasks.setQuery}
      onRefreshTasks={tasks.refresh}
      onLoadMoreTasks={tasks.loadMore}
      onSelectTask={work.selection.selectTask}
      onToggleTaskMenu={(id) => menus.toggleCard('task', id)}
      onCloseTaskError={() => tasks.setError('')}
      onCreateTask={taskDialog.startCreateTask}
      onEditTask={taskDialog.openEditTask}
      onReviewTask={taskActions.reviewTask}
      onArchiveTask={taskActions.archiveTask}
      onFinishTask={taskActions.finishTask}
      onRestoreTask={taskActions.restoreTask}
      onToggleTaskTop={taskActions.toggleTaskTop}
      onDestroyTask={taskActions.destroyTask}
    />
  )
}
