import type { Task, TaskOperation } from '@quillmere/domain/cloud-records'
import type { TaskMessageSyncContext } from '../../conversation/message-sync.ts'
import type { Page } from '../page.ts'

/** The task as the lists have it now, or nothing when another workflow is shown. */
export const findTask = ({ tasks }: Pick<Page, 'tasks'>, taskId: string): Task | undefined =>
  [tasks.active(), ...tasks.items()].find((task) => task?.id === taskId)

/** Where the cloud keeps the conversation of a task. Nothing while nobody is signed in. */
export function taskMessageContext(
  { session, projects, activeWorkflowId }: Pick<Page, 'session' | 'projects' | 'activeWorkflowId'>,
  task: Pick<Task, 'id' | 'projectId' | 'workflowId'> | undefined,
): TaskMessageSyncContext | undefined {
  const token = session.token()
  const projectId = task?.projectId || projects.activeId()
  const workflowId = task?.workflowId || activeWorkflowId()
  if (task && token && projectId && workflowId) return { token, projectId, workflowId, taskId: task.id }
}

/** Asks for a conversation to be sent to the cloud a while after its last change. Only the owner of an open task
 * writes its conversation. */
export function createMessageSync(page: Page) {
  const { session, agent, taskMessageSync } = page

  function scheduleTaskMessageSync(task: Task | undefined, options?: { delayMs?: number }): void {
    const isMine = task?.status === 'active' && task.ownerUserId === session.userId()
    if (isMine) taskMessageSync.schedule(taskMessageContext(page, task), options)
  }

  /** A turn may end while its task is not listed, for example in the first moments of the page. */
  function scheduleTaskMessageSyncById(taskId: string): void {
    const task = findTask(page, taskId)
    const binding = page.workspaceBindings.bindingForTask(taskId)
    if (task) scheduleTaskMessageSync(task)
    else taskMessageSync.schedule(taskMessageContext(page, binding && { ...binding, id: taskId }))
  }

  return {
    scheduleTaskMessageSync,
    scheduleTaskMessageSyncById,
    appendWorkspaceSetupMessage(taskId: string, body: string): void {
      agent.appendSystemMessage(taskId, body)
      scheduleTaskMessageSyncById(taskId)
    },
    upsertTaskOperation(taskId: string, operation: TaskOperation): void {
      agent.upsertTaskOperation(taskId, operation)
      scheduleTaskMessageSyncById(taskId)
    },
  }
}

export type MessageSync = ReturnType<typeof createMessageSync>
