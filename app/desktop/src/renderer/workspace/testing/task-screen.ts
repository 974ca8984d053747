import type { Task, TaskOperation } from '@quillmere/domain/cloud-records'
import type { TaskGitInfo, TaskWorkspaceBinding } from '@quillmere/domain/workspace-records'
import { createRoot, createSignal } from 'solid-js'
import { onTestFinished, vi } from 'vitest'
import type { DesktopBridge, PushEvent } from '../../../bridge/contract.ts'
import { workspaceHandlers } from '../../../main/workspace/handlers.ts'
import { clone, createOrigin, testFolder } from '../../../main/workspace/testing/repositories.ts'
import { createTaskMap } from '../../lib/task-map.ts'
import { installMemoryBridge } from '../../lib/testing/memory-bridge.ts'
import { createGitSyncController } from '../git-sync/controller.ts'
import { createWorkspaceSetupController } from '../setup/controller.ts'

/** The page's side of the bridge with the main process's own work behind the group workspace. */
export function installWorkspaceBridge() {
  const listeners = new Map<string, Set<(value: unknown) => void>>()
  const caller = {
    push: (event: PushEvent, value: unknown) =>
      listeners.get(event)?.forEach((listener) => void listener(structuredClone(value))),
  }
  const subscribe = (event: PushEvent) => (listener: (value: unknown) => void) => {
    const all = listeners.get(event) ?? new Set()
    listeners.set(event, all.add(listener))
    return () => void all.delete(listener)
  }
  const requests = Object.entries(workspaceHandlers).map(([name, work]) => [
    name,
    async (...args: unknown[]) => {
      const answer = await (work as (...args: unknown[]) => unknown)(caller, ...structuredClone(args))
      return structuredClone(answer)
    },
  ])
  const main = installMemoryBridge()
  const workspace = {
    ...Object.fromEntries(requests),
    onSetupTaskProgress: subscribe('workspace.onSetupTaskProgress'),
    onSetupTaskComplete: subscribe('workspace.onSetupTaskComplete'),
  } as DesktopBridge['workspace']
  const selectDirectory = vi.fn<DesktopBridge['filesystem']['selectDirectory']>(async () => null)
  Object.assign(main.bridge, { workspace, filesystem: { selectDirectory } })
  main.bridge.config.getLocalPaths = async () => ({
    environment: 'stage',
    homePath: testFolder,
    workspacesPath: testFolder,
  })
  return { ...main, workspace, selectDirectory }
}

let tasks = 0
export const newTask = (more: Partial<Task> = {}): Task => {
  const id = `tsk_${++tasks}`
  const names = { id, title: `Task ${tasks}`, workingBranch: `task/${id}`, sourceBranch: 'main' }
  return { projectId: 'prj_1', workflowId: 'wfl_1', type: 'test', ...names, ...more } as Task
}

const noGitInfo: TaskGitInfo = {
  targetBranch: '',
  workingBranch: '',
  worktreePath: '',
  ahead: 0,
  behind: 0,
  changedFiles: [],
}

/** A task screen without its views: both controllers, and what the page around them keeps. */
export function openTaskScreen(shown = newTask()) {
  const main = installWorkspaceBridge()
  const origin = createOrigin()
  const checkout = clone(origin)
  const bindings = createTaskMap<TaskWorkspaceBinding>()
  const [task, showTask] = createSignal<Task | undefined>(shown)
  const [gitInfo, setGitInfo] = createSignal(noGitInfo)
  const [working, setWorking] = createSignal(false)
  const operations: TaskOperation[] = []
  const messages: { taskId: string; text: string }[] = []
  const binding = () => bindings.get(task()?.id ?? '')
  const page = {
    onSetWorkspaceBinding: vi.fn((next: TaskWorkspaceBinding) => bindings.set(next.taskId, next)),
    onUpdateTrackingBranch: vi.fn(async (of: Task, trackingBranch: string) => ({ ...of, trackingBranch })),
    onGenerateCommitMessage: vi.fn(async (_: { binding: TaskWorkspaceBinding }) => ({
      message: 'Written by a model',
    })),
    onRefreshGitInfo: vi.fn(),
  }

  const open = () =>
    createRoot((close) => {
      onTestFinished(close)
      const shared = {
        task,
        binding,
        targetBranch: () => task()?.sourceBranch ?? '',
        isTaskReadOnly: () => !task(),
        isWorking: working,
        onSetWorkspaceBinding: page.onSetWorkspaceBinding,
        onRefreshGitInfo: page.onRefreshGitInfo,
      }
      const git = createGitSyncController({
        ...shared,
        gitInfo,
        hasGitChanges: () => gitInfo().changedFiles.length > 0,
        gitOperationState: () => gitInfo().operationState,
        onUpsertTaskOperation: (_, operation) => operations.push(operation),
        onUpdateTrackingBranch: page.onUpdateTrackingBranch,
        onGenerateCommitMessage: page.onGenerateCommitMessage,
      })
      const setup: ReturnType<typeof createWorkspaceSetupController> = createWorkspaceSetupController({
        ...shared,
        projectId: () => 'prj_1',
        projectName: () => 'Web App',
        projectRepository: () => origin,
        workflowId: () => 'wfl_1',
        gitUserName: () => 'Lin',
        gitUserEmail: () => 'lin@example.com',
        model: () => 'model',
        thinkingLevel: () => 'high',
        isReady: () => binding()?.setupStatus === 'ready' && setup.currentWorkspaceStatus() !== 'broken',
        isGitBusy: git.syncMergeBusy,
        onResetTaskWorkspace: ({ taskId }) => bindings.delete(taskId),
        onWorkspaceSetupMessage: (taskId, text) => messages.push({ taskId, text }),
      })
      return { git, setup, close }
    })
  return {
    ...main,
    ...page,
    ...open(),
    reopen: open,
    origin,
    checkout,
    bindings,
    operations,
    messages,
    showTask,
    gitInfo,
    setGitInfo,
    setWorking,
  }
}
