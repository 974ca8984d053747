import type { Workflow, WorkflowStatus } from '@quillmere/domain/cloud-records'
import { formatDisplayTitle } from '../tasks/labels.ts'
import { t } from '../text/t.ts'

export const formatWorkflowStatus = (status: WorkflowStatus): string =>
  t(status === 'finished' || status === 'archived' ? status : 'active')

export const workflowTitle = (workflow: Workflow): string =>
  formatDisplayTitle(workflow.name, workflow.displayNo)

/** Returns the workflows with the open one at the top. The open one is passed separately, because it can be missing
 * in the list: it may be on a later page, or a search may hide it. */
export function orderedWorkflows(
  workflows: readonly Workflow[],
  activeId: string,
  activeWorkflow?: Workflow,
): readonly Workflow[] {
  const active = workflows.find(({ id }) => id === activeId) ?? activeWorkflow
  if (!active || workflows[0]?.id === active.id) return workflows
  return [active, ...workflows.filter(({ id }) => id !== active.id)]
}
