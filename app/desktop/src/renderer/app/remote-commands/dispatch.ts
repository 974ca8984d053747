import type { RemoteCommand, Task } from '@quillmere/domain/cloud-records'
import type { TaskWorkspaceBinding } from '@quillmere/domain/workspace-records'
import { getProject } from '../../cloud/projects.ts'
import { getWorkflow } from '../../cloud/workflows.ts'
import { logRendererEvent, messageOf } from '../../lib/log.ts'
import type { Page } from '../page.ts'
import type { TaskPromptContext, TaskPromptOptions, TaskQueueFallback } from '../turns/records.ts'
import {
  REMOTE_COMMAND_SYNC_INTERVAL_MS,
  type RemoteCommandDispatch,
  type RemoteCommandWorker,
} from './worker.ts'

/** The road of a prompt, as far as a remote command needs it. */
export interface PromptRoad {
  isTaskSendBlockedByTask: (taskId: string) => boolean
  /** False for a prompt without content. */
  enqueueTaskRequest: (
    taskId: string,
    options: TaskPromptOptions,
    context?: TaskPromptContext,
    fallback?: TaskQueueFallback,
  ) => boolean
  scheduleQueuedTaskDrain: (taskId: string, fallback?: TaskQueueFallback, delayMs?: number) => void
  /** False when the prompt was not consumed. */
  sendPromptForTask: (
    task: Task,
    binding: TaskWorkspaceBinding,
    options: TaskPromptOptions,
    context: TaskPromptContext,
  ) => Promise<boolean>
}

/** Runs claimed commands as if the user had typed them into their tasks. */
export function createRemoteCommandDispatcher(
  page: Page,
  road: PromptRoad,
  { queueRemoteCommandReport, confirmRemoteCommandSent }: Omit<RemoteCommandWorker, 'start'>,
) {
  const loadContext = createRemoteCommandContext(page)

  return async function dispatchClaimedRemoteCommand(command: RemoteCommand): Promise<void> {
    const { id: remoteCommandId, taskId, clientCommandId } = command
    const remoteCommand = { remoteCommandId, claimToken: command.claimToken.trim(), clientCommandId }
    if (!remoteCommand.claimToken) {
      logRendererEvent('warn', 'remote.commands', 'claimed_command_missing_token', { remoteCommandId })
      return
    }
    const userId = page.session.userId()
    const isSignedIn = () => Boolean(userId) && page.session.userId() === userId
    try {
      const task = await findTask(command)
      const binding = page.workspaceBindings.bindingForTask(taskId)
      const obstacle = obstacleOf(command, userId, task, binding)
      if (obstacle !== undefined) return queueRemoteCommandReport(remoteCommand, 'command_failed', obstacle)
      const context = { ...(await loadContext(command)), gitInfo: page.gitInfoOf(task!) }
      // Nobody may run a prompt that was claimed for somebody else.
      if (isSignedIn()) await run(task!, binding!, remoteCommand, command.prompt, context)
    } catch (error) {
      const message = messageOf(error) || 'Desktop worker failed to dispatch this command.'
      queueRemoteCommandReport(remoteCommand, 'command_failed', message)
      logRendererEvent('error', 'remote.commands', 'dispatch_failed', { remoteCommandId, taskId, message })
    }
  }

  async function findTask({ taskId, projectId, workflowId }: RemoteCommand): Promise<Task | undefined> {
    const listed = page.tasks.items().find(({ id }) => id === taskId)
    return listed ?? page.tasks.refreshOne(taskId, { projectId, workflowId })
  }

  async function run(
    task: Task,
    binding: TaskWorkspaceBinding,
    remoteCommand: RemoteCommandDispatch,
    prompt: string,
    context: TaskPromptContext,
  ): Promise<void> {
    const options: TaskPromptOptions = {
      composerText: prompt,
      visibleBody: prompt,
      runtimePrompt: prompt,
      attachments: [],
      preserveComposerDraft: true,
      remoteCommand,
    }
    const fallback = { task, binding, context }
    const fail = (reason: string) => queueRemoteCommandReport(remoteCommand, 'command_failed', reason)
    /** The queue confirms it when its turn has come. */
    const enqueue = (waiting: TaskPromptOptions, refused: string) => {
      const queued = road.enqueueTaskRequest(task.id, waiting, context, fallback)
      if (!queued) fail(refused)
      return queued
    }

    if (road.isTaskSendBlockedByTask(task.id) || page.taskRecords.queuedRequestsByTask.get(task.id)) {
      enqueue(options, 'Unable to queue remote command on desktop.')
      return
    }
    const confirmed = await confirmRemoteCommandSent(remoteCommand)
    if (confirmed === 'cancelled') return
    if (confirmed === 'retry') {
      if (enqueue(options, 'Unable to keep remote command in the local retry queue.'))
        road.scheduleQueuedTaskDrain(task.id, fallback, REMOTE_COMMAND_SYNC_INTERVAL_MS)
      return
    }
    const sent = { ...options, remoteCommandSentConfirmed: true }
    if (await road.sendPromptForTask(task, binding, sent, context)) return
    if (road.isTaskSendBlockedByTask(task.id))
      enqueue(sent, 'Unable to queue remote command after desktop preflight.')
    else fail('Desktop worker could not start this command.')
  }
}

/** Why a command cannot run here, or undefined. */
export function obstacleOf(
  command: Pick<RemoteCommand, 'projectId' | 'workflowId'>,
  userId: string,
  task: Pick<Task, 'ownerUserId' | 'status'> | undefined,
  binding: TaskWorkspaceBinding | undefined,
): string | undefined {
  if (!userId) return 'Desktop user is not signed in.'
  if (!task) return 'Task is not available on this desktop.'
  if (task.ownerUserId !== userId) return 'Task belongs to another user.'
  if (task.status !== 'active') return `Task is ${task.status}.`
  if (!binding) return 'Task workspace is not set up on this desktop.'
  if (binding.setupStatus !== 'ready') return `Task workspace is ${binding.setupStatus}.`
  if (binding.projectId !== command.projectId || binding.workflowId !== command.workflowId)
    return 'Task workspace binding does not match this command.'
  if (!binding.worktreePath?.trim()) return 'Task workspace path is missing.'
}

/** The rules that go with a command's prompt. What the lists hold is newest; what was read once is kept. A
 * command runs without rules that cannot be read. */
function createRemoteCommandContext({ session, projects, workflows }: Page) {
  const projectContexts = new Map<
    string,
    Pick<TaskPromptContext, 'projectRules' | 'projectPreferredLanguage'>
  >()
  const workflowRulesByPlace = new Map<string, string>()

  const warn = (event: string, details: Record<string, unknown>, error: unknown) =>
    logRendererEvent('warn', 'remote.commands', event, { ...details, message: messageOf(error) })

  async function projectContext(token: string, projectId: string) {
    const listed = projects.items().find(({ id }) => id === projectId)
    const known = projectContexts.get(projectId)
    if (!listed && known) return known
    try {
      const { projectRules, preferredLanguage } = listed ?? (await getProject(token, projectId))
      const context = { projectRules, projectPreferredLanguage: preferredLanguage }
      projectContexts.set(projectId, context)
      return context
    } catch (error) {
      warn('project_context_load_failed', { projectId }, error)
      return { projectRules: '', projectPreferredLanguage: 'en-US' }
    }
  }

  async function workflowRules(token: string, projectId: string, workflowId: string): Promise<string> {
    const place = `${projectId}:${workflowId}`
    const listed = workflows.items().find((item) => item.id === workflowId && item.projectId === projectId)
    const known = workflowRulesByPlace.get(place)
    if (!listed && known !== undefined) return known
    try {
      const workflow = listed ?? (await getWorkflow(token, projectId, workflowId))
      const rules = workflow.workflowRules ?? ''
      workflowRulesByPlace.set(place, rules)
      return rules
    } catch (error) {
      warn('workflow_context_load_failed', { projectId, workflowId }, error)
      return ''
    }
  }

  return async ({ projectId, workflowId }: RemoteCommand) => {
    const token = session.token() ?? ''
    const [project, rules] = await Promise.all([
      projectContext(token, projectId),
      workflowRules(token, projectId, workflowId),
    ])
    return { ...project, workflowRules: rules }
  }
}
