import { DEFAULT_AGENT_MODEL } from '@quillmere/domain/catalog'
import type { AuthSession } from '@quillmere/domain/cloud-records'
import type { CommitWriter } from '@quillmere/domain/model-text'
import type { TaskGitInfo, TaskWorkspaceBinding } from '@quillmere/domain/workspace-records'
import { createMemo } from 'solid-js'
import { formatDisplayTitle } from '../tasks/labels.ts'
import { t } from '../text/t.ts'
import { TaskWorkspace } from '../workspace/task-workspace.tsx'
import type { Behaviour } from './behaviour.ts'
import type { Page } from './page.ts'
import { gitUserName } from './session.ts'
import { taskSourceBranch } from './task-git.ts'

const noGitInfo: TaskGitInfo = {
  targetBranch: '',
  workingBranch: '',
  worktreePath: '',
  ahead: 0,
  behind: 0,
  changedFiles: [],
}

/** The task screen with all that the page knows of the selected task. */
export function TaskArea(props: { page: Page; behaviour: Behaviour; session: AuthSession }) {
  const { page, behaviour } = props
  const { projects, workflows, tasks, agent, taskRecords, models, activeTaskId } = page
  const binding = createMemo(() => page.workspaceBindings.bindingForTask(activeTaskId()))
  const messages = createMemo(() => agent.messagesForTask(activeTaskId()))
  const gitInfo = createMemo(() => {
    const task = tasks.active()
    return task ? page.gitInfoOf(task) : noGitInfo
  })

  /** A task needs a workflow, and that a project. */
  const firstStep = () => {
    const isEmpty = (list: typeof projects | typeof workflows | typeof tasks) =>
      list.isKnown() &&
      !(list.items().length || list.active()?.id || list.loading() || list.error() || list.query())
    if (isEmpty(projects))
      return { name: t('newProject'), begin: behaviour.projectActions.openNewProjectDialog }
    if (!projects.active().id || projects.active().isArchived) return undefined
    if (isEmpty(workflows))
      return {
        name: t('createWorkflow'),
        hint: t('workflowDescriptionHint'),
        begin: behaviour.workflowActions.startCreateWorkflow,
      }
    const workflow = workflows.active()
    // The list begins with the user's own tasks. A new member first looks at those of the others.
    if (workflow?.status !== 'active' || workflow.activeTasks) return
    if (tasks.statusFilter() !== 'all' || !isEmpty(tasks)) return
    return { name: t('createTask'), begin: behaviour.taskDialog.startCreateTask }
  }

  const commitWriter = ({ model, thinkingLevel, selection }: TaskWorkspaceBinding): CommitWriter => ({
    userId: page.session.userId,
    authToken: page.session.token(),
    model: model || DEFAULT_AGENT_MODEL,
    thinkingLevel,
    selection,
    preferredLanguage: projects.active().preferredLanguage || 'en-US',
  })
  function openStrikeTeam(): void {
    const task = tasks.active()
    if (!task) return
    page.menus.resetFloatingState()
    page.taskScreen.setTaskOverviewOpen(false)
    page.screens.openStrikeTeam({
      parentTaskId: task.id,
      sessionTitle: formatDisplayTitle(task.title, task.displayNo),
      contextLabel: projects.active().name,
    })
  }

  return (
    <TaskWorkspace
      task={tasks.active()}
      firstStep={firstStep()}
      canChoose={tasks.isKnown()}
      project={projects.active()}
      workflowId={page.activeWorkflowId() || tasks.active()?.workflowId || ''}
      user={{ ...props.session.user, gitUserName: gitUserName(props.session) }}
      targetBranch={taskSourceBranch(tasks.active(), binding())}
      binding={binding()}
      gitInfo={gitInfo()}
      taskContextPending={tasks.loading() || page.taskGitInfo.contextPendingForTask(activeTaskId())}
      models={models.known()}
      showStrikeTeamEntry={page.isStage()}
      messages={messages()}
      taskTurnPhase={taskRecords.taskTurnRuntimeByTask.get(activeTaskId())?.phase}
      chatSavedVisible={agent.savedVisible()}
      codexProgress={page.codexProgress.progressForTask(activeTaskId())}
      agentTurnRuntime={page.agentTurnRuntime.stateFor('task', activeTaskId())}
      history={behaviour.history}
      drafts={page.drafts}
      prompts={behaviour.road}
      overview={page.taskScreen}
      fileDiffs={behaviour.fileDiffs}
      todos={page.taskTodos}
      onSetWorkspaceBinding={page.setTaskWorkspaceBinding}
      onResetTaskWorkspace={page.resetTaskWorkspaceBinding}
      onRefreshGitInfo={() => void page.refreshTaskGitInfo(tasks.active())}
      commitWriter={commitWriter}
      onOpenStrikeTeam={openStrikeTeam}
      onOpenCustomModelSettings={() => page.dialogs.openSettings('models')}
    />
  )
}
