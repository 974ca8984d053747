import { createEffect, createMemo } from 'solid-js'
import { createAgentStreamController } from '../conversation/assistant-stream.ts'
import { createTaskMessageSyncController } from '../conversation/message-sync.ts'
import { createCodexProgressController } from '../conversation/progress-lines.ts'
import { createTaskAgentController } from '../conversation/task-agent.ts'
import { createAgentTurnRuntimeController, isAgentTurnActive } from '../conversation/turn-runtime.ts'
import { logRendererEvent } from '../lib/log.ts'
import { createProjectController } from '../projects/controller.ts'
import { createWorkspaceSelectionMemory } from '../projects/selection-memory.ts'
import { createTaskController } from '../tasks/controller.ts'
import { createTaskTodoController } from '../todos/controller.ts'
import { createWorkflowController } from '../workflows/controller.ts'
import { createTaskWorkspaceBindingsController } from '../workspace/bindings.ts'
import type { AppState } from './state.ts'

const CODEX_PROGRESS_HIDE_MS = 1000
const CODEX_PROGRESS_HEARTBEAT_MS = 1500
const ASSISTANT_DELTA_FLUSH_DELAY_MS = 120
const CHAT_REMOTE_SYNC_DEBOUNCE_MS = 900
const TASK_MESSAGE_SYNC_CHUNK_SIZE = 50

/** The controllers of the page's subjects. Each is made once, after those that it reads. */
export function createControllers({ session, taskRecords }: AppState) {
  const { authSession } = session

  const workspaceSelectionMemory = createWorkspaceSelectionMemory(session.userId())
  createEffect(() => workspaceSelectionMemory.setUser(session.userId()))
  const projects = createProjectController(authSession)
  const workflows = createWorkflowController(authSession, projects.activeId, workspaceSelectionMemory)
  const activeWorkflowId = createMemo(() => workflows.activeId() || workflows.active()?.id || '')
  const tasks = createTaskController(
    authSession,
    projects.activeId,
    activeWorkflowId,
    workflows.adjustActiveTasks,
    workspaceSelectionMemory,
  )
  const activeTaskId = createMemo(() => tasks.active()?.id ?? '')
  const taskTodos = createTaskTodoController(authSession, projects.activeId, activeWorkflowId, activeTaskId)

  const agentTurnRuntime = createAgentTurnRuntimeController()
  /** Whoever started it: this page, or the page before a reload. */
  const isTaskTurnRunningForTask = (taskId: string): boolean =>
    taskRecords.taskTurnRuntimeByTask.get(taskId) !== undefined ||
    isAgentTurnActive(agentTurnRuntime.stateFor('task', taskId))
  const agent = createTaskAgentController(authSession, { isActiveTurn: isTaskTurnRunningForTask })
  const codexProgress = createCodexProgressController({
    hideDelayMs: CODEX_PROGRESS_HIDE_MS,
    heartbeatMs: CODEX_PROGRESS_HEARTBEAT_MS,
    isTaskRunning: isTaskTurnRunningForTask,
  })
  const agentStream = createAgentStreamController({
    flushDelayMs: ASSISTANT_DELTA_FLUSH_DELAY_MS,
    appendAssistantDelta: agent.appendAssistantDelta,
  })
  const taskMessageSync = createTaskMessageSyncController({
    debounceMs: CHAT_REMOTE_SYNC_DEBOUNCE_MS,
    chunkSize: TASK_MESSAGE_SYNC_CHUNK_SIZE,
    messagesForRemote: agent.messagesForRemote,
    mergeMessages: agent.mergeMessages,
    showSavedLabel: agent.showSavedLabel,
    logEvent: logRendererEvent,
  })
  const workspaceBindings = createTaskWorkspaceBindingsController(authSession)

  createEffect(() => {
    authSession()
    void workspaceBindings.loadForCurrentUser()
    void agent.loadForCurrentUser()
  })

  return {
    workspaceSelectionMemory,
    projects,
    workflows,
    activeWorkflowId,
    tasks,
    activeTaskId,
    taskTodos,
    agentTurnRuntime,
    isTaskTurnRunningForTask,
    agent,
    codexProgress,
    agentStream,
    taskMessageSync,
    workspaceBindings,
  }
}

export type Controllers = ReturnType<typeof createControllers>
