import type { TaskWorkspaceBinding } from '@quillmere/domain/workspace-records'
import type { AppStore } from '../app-store.ts'

/** Stores the agent's thread id in the task's binding. Only the thread is written, because the rest of the binding may
 * have changed since the turn began. */
export const createThreadKeeper = ({ workspaceBindings }: Pick<AppStore, 'workspaceBindings'>) =>
  function keepAgentThread(taskId: string, threadId: string | undefined): void {
    const binding = workspaceBindings.bindingForTask(taskId)
    if (!binding || !threadId || binding.codexThreadId === threadId) return
    const connected: TaskWorkspaceBinding = {
      ...binding,
      codexThreadId: threadId,
      codexStatus: 'connected',
      updatedAt: new Date().toISOString(),
    }
    workspaceBindings.setBinding(connected)
  }

export type KeepAgentThread = ReturnType<typeof createThreadKeeper>
