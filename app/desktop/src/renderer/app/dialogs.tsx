import { AboutDialog } from '../shell/about-dialog.tsx'
import { WorkflowDialog } from '../workflows/workflow-dialog.tsx'
import { InsufficientBalanceDialog } from './insufficient-balance-dialog.tsx'
import type { Page } from './page.ts'
import type { Work } from './work.ts'

/** Everything that opens over the frame. */
export function Dialogs({ page, work }: { page: Page; work: Work }) {
  const { dialogs, projects } = page
  return (
    <>
      <WorkflowDialog
        open={dialogs.workflow.open()}
        mode={dialogs.workflow.mode()}
        workflow={dialogs.workflow.editing()}
        projectRules={projects.active().projectRules}
        submitting={dialogs.workflow.submitting()}
        error={dialogs.workflow.error()}
        onClose={dialogs.workflow.close}
        onSubmit={work.workflowActions.saveWorkflow}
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
    </>
  )
}
