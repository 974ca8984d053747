import type { AuthSession } from '@quillmere/domain/cloud-records'
import { bindingWorktreePath } from '@quillmere/domain/workspace-location'
import { NewProjectDialog } from '../projects/project-dialog/project-dialog.tsx'
import { SettingsDialog } from '../settings/settings-dialog.tsx'
import { AboutDialog } from '../shell/about-dialog.tsx'
import { TaskDialog } from '../tasks/task-dialog/task-dialog.tsx'
import { QuestionDialog } from '../ui/question-dialog.tsx'
import { WorkflowDialog } from '../workflows/workflow-dialog.tsx'
import type { Behaviour } from './behaviour.ts'
import { InsufficientBalanceDialog } from './insufficient-balance-dialog.tsx'
import type { Page } from './page.ts'

/** Everything that opens over the frame. */
export function Dialogs(props: { page: Page; behaviour: Behaviour; session: AuthSession }) {
  const { page, behaviour } = props
  const { dialogs, projects, session, models, balance } = page
  return (
    <>
      <NewProjectDialog
        dialog={dialogs.project}
        onTestGitUrl={behaviour.projectActions.testProjectGitUrl}
        onLookupMember={behaviour.projectActions.lookupProjectMemberRegistration}
        onSubmit={behaviour.projectActions.saveProject}
      />
      <WorkflowDialog
        dialog={dialogs.workflow}
        projectRules={projects.active().projectRules}
        onSubmit={behaviour.workflowActions.saveWorkflow}
      />
      <NewOrEditedTask page={page} behaviour={behaviour} />
      <SettingsDialog
        open={dialogs.settings() !== undefined}
        initialSection={dialogs.settings()}
        session={props.session}
        modelRegistry={models.agentRuntimeRegistry()}
        onBillingSummaryUpdated={balance.takeOver}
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

function NewOrEditedTask({ page, behaviour }: { page: Page; behaviour: Behaviour }) {
  const dialog = page.dialogs.task
  const { taskDialog } = behaviour
  /** Without a worktree there is none to exchange. */
  const binding = () => {
    const found = page.workspaceBindings.bindingForTask(dialog.editing()?.id ?? '')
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
      projectName={page.projects.active().name}
      repositoryUrl={page.projects.active().repositoryUrl}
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
