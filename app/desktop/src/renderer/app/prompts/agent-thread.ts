import type { TaskWorkspaceBinding } from '@quillmere/domain/workspace-records'
import type { AppStore } from '../app-store.ts'

/** Remembers the agent thread in which a task goes on. What else the binding says may have changed since the turn
 * began, so only the thread is written into it. */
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
