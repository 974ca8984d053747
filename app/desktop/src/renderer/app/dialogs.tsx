import type { AuthSession } from '@quillmere/domain/cloud-records'
import { bindingWorktreePath } from '@quillmere/domain/workspace-location'
import { NewProjectDialog } from '../projects/project-dialog/project-dialog.tsx'
import { SettingsDialog } from '../settings/settings-dialog.tsx'
import { AboutDialog } from '../shell/about-dialog.tsx'
import { TaskDialog } from '../tasks/task-dialog/task-dialog.tsx'
import { QuestionDialog } from '../ui/question-dialog.tsx'
import { WorkflowDialog } from '../workflows/workflow-dialog.tsx'
import type { AppActions } from './app-actions.ts'
import type { AppStore } from './app-store.ts'
import { InsufficientBalanceDialog } from './insufficient-balance-dialog.tsx'

export function Dialogs(props: { app: AppStore; actions: AppActions; session: AuthSession }) {
  const { app, actions } = props
  const { dialogs, projects, session, models, balance } = app
  return (
    <>
      <NewProjectDialog
        dialog={dialogs.project}
        onTestGitUrl={actions.projectActions.testProjectGitUrl}
        onLookupMember={actions.projectActions.lookupProjectMemberRegistration}
        onSubmit={actions.projectActions.saveProject}
      />
      <WorkflowDialog
        dialog={dialogs.workflow}
        projectRules={projects.active().projectRules}
        onSubmit={actions.workflowActions.saveWorkflow}
      />
      <NewOrEditedTask app={app} actions={actions} />
      <SettingsDialog
        open={dialogs.settings() !== undefined}
        initialSection={dialogs.settings()}
        session={props.session}
        modelRegistry={models.agentRuntimeRegistry()}
        onBillingSummaryUpdated={balance.applySummary}
        onSessionUpdated={session.setAuthSession}
        onCustomModelsChanged={models.setCustomModelItems}
        onClose={() => {
          dialogs.closeSettings()
          void balance.refreshBillingBalance()
        }}
      />
      <InsufficientBalanceDialog
        open={dialogs.insufficientBalance()}
        onClose={dialogs.closeInsufficientBalanceDialog}
        onOpenBilling={() => {
          dialogs.closeInsufficientBalanceDialog()
          dialogs.openSettings('recharge')
        }}
      />
      <AboutDialog open={dialogs.about()} onClose={() => dialogs.setAbout(false)} />
      <QuestionDialog />
    </>
  )
}

function NewOrEditedTask({ app, actions }: { app: AppStore; actions: AppActions }) {
  const dialog = app.dialogs.task
  const { taskDialog } = actions
  /** The record of the edited task's worktree. Undefined if the task has no worktree: the dialog then offers no
   * directory to change. */
  const binding = () => {
    const found = app.workspaceBindings.bindingForTask(dialog.editing()?.id ?? '')
    return bindingWorktreePath(found) ? found : undefined
  }
  return (
    <TaskDialog
      dialog={dialog}
      mode={dialog.editing() ? 'edit' : 'create'}
      progressMessage={taskDialog.taskCreateProgressMessage()}
      settingUp={taskDialog.isSettingUpTask()}
      remoteBranches={taskDialog.taskRemoteBranches()}
      branchLoadState={taskDialog.taskRemoteBranchLoadState()}
      projectName={app.projects.active().name}
      repositoryUrl={app.projects.active().repositoryUrl}
      reusableRepoPath={taskDialog.createTaskReusableRepoPath()}
      reusableRemoteTarget={taskDialog.createTaskReusableRemoteWorkspace()?.target}
      reusableRemotePath={taskDialog.createTaskReusableRemoteWorkspace()?.path}
      workspaceBinding={binding()}
      onRetryBranches={taskDialog.loadTaskRemoteBranches}
      onClose={taskDialog.closeTaskDialog}
      onSubmit={taskDialog.saveTask}
    />
  )
}
