import type { RemoteCommand, Task } from '@quillmere/domain/cloud-records'
import { createKeyedChain } from '@quillmere/domain/concurrency'
import type { TaskWorkspaceBinding } from '@quillmere/domain/workspace-records'
import { getProject } from '../../cloud/projects.ts'
import { getWorkflow } from '../../cloud/workflows.ts'
import { logRendererEvent, messageOf } from '../../lib/log.ts'
import type { TaskPromptContext, TaskPromptOptions } from '../../turns/records.ts'
import type { AppStore } from '../app-store.ts'
import type { RemoteCommandWorker } from './worker.ts'

interface Options {
  reports: Pick<RemoteCommandWorker, 'queueRemoteCommandReport'>
  /** Adds the prompt to the queue and sends it if the task's agent is free. Returns false if the prompt is empty. */
  submitPrompt: (task: Task, options: TaskPromptOptions, context: TaskPromptContext) => boolean
}

/** Handles remote commands (prompts sent from another device) that this desktop has taken from the cloud. Each one
 * is sent to its task like a prompt that was typed here. */
export function createRemoteCommandDispatcher(
  app: Pick<AppStore, 'tasks' | 'workspaceBindings' | 'requestQueue' | 'session' | 'projects' | 'workflows'>,
  { reports, submitPrompt }: Options,
) {
  const loadContext = createRemoteCommandContext(app)

  /** Loads the task's current record from the cloud. If the cloud does not respond, returns the record in the task
   * list. */
  async function findTask({ taskId, projectId, workflowId }: RemoteCommand): Promise<Task | undefined> {
    const listed = () => app.tasks.items().find(({ id }) => id === taskId)
    const known = listed()
    if (!known) return app.tasks.refreshOne(taskId, { projectId, workflowId })
    return (await app.tasks.latest(known)) ?? listed()
  }

  /** Handles the remote commands of a task one after the other, in the order in which they were sent: the second
   * one may ask the agent to push what the first one has changed. */
  const runInOrder = createKeyedChain()
  return (command: RemoteCommand, isBehindFailure: () => boolean): Promise<void> =>
    runInOrder(command.taskId, () => dispatch(command, isBehindFailure))

  async function dispatch(command: RemoteCommand, isBehindFailure: () => boolean): Promise<void> {
    const { id: remoteCommandId, taskId, clientCommandId, prompt } = command
    const claimToken = command.claimToken.trim()
    const remoteCommand = { remoteCommandId, claimToken, clientCommandId, taskId }
    if (!remoteCommand.claimToken) {
      logRendererEvent('warn', 'remote.commands', 'claimed_command_missing_token', { remoteCommandId })
      return
    }
    const fail = (reason: string) => reports.queueRemoteCommandReport(remoteCommand, 'command_failed', reason)
    try {
      await Promise.all([app.workspaceBindings.loadForCurrentUser(), app.requestQueue.load()])
      const task = await findTask(command)
      const context = await loadContext(command)
      const binding = app.workspaceBindings.bindingForTask(taskId)
      const rejection = rejectionReason(command, app.session.userId, task, binding)
      if (rejection || !task) return fail(rejection ?? NO_TASK)
      const options: TaskPromptOptions = {
        composerText: prompt,
        visibleBody: prompt,
        runtimePrompt: prompt,
        remoteCommand,
        state: isBehindFailure() ? 'held' : undefined,
      }
      if (!submitPrompt(task, options, context)) fail('Unable to queue remote command on desktop.')
    } catch (error) {
      const message = messageOf(error) || 'Desktop worker failed to dispatch this command.'
      fail(message)
      logRendererEvent('error', 'remote.commands', 'dispatch_failed', { remoteCommandId, taskId, message })
    }
  }
}

const NO_TASK = 'Task is not available on this desktop.'

/** Returns the reason why a remote command cannot run on this desktop, or `undefined` if it can. */
function rejectionReason(
  command: Pick<RemoteCommand, 'projectId' | 'workflowId'>,
  userId: string,
  task: Pick<Task, 'ownerUserId' | 'status'> | undefined,
  binding: TaskWorkspaceBinding | undefined,
): string | undefined {
  if (!task) return NO_TASK
  if (task.ownerUserId !== userId) return 'Task belongs to another user.'
  if (task.status !== 'active') return `Task is ${task.status}.`
  if (!binding) return 'Task workspace is not set up on this desktop.'
  if (binding.setupStatus !== 'ready') return `Task workspace is ${binding.setupStatus}.`
  if (binding.projectId !== command.projectId || binding.workflowId !== command.workflowId)
    return 'Task workspace binding does not match this command.'
  if (!binding.worktreePath?.trim()) return 'Task workspace path is missing.'
}

/** Loads the instructions for agents that belong to a remote command's project and workflow. If the page's lists
 * contain the project and workflow, their current instructions are used. Otherwise the instructions are loaded once
 * and cached. If loading fails, the prompt is sent without instructions. */
function createRemoteCommandContext({
  session,
  projects,
  workflows,
}: Pick<AppStore, 'session' | 'projects' | 'workflows'>) {
  const projectContexts = new Map<
    string,
    Pick<TaskPromptContext, 'projectRules' | 'projectPreferredLanguage'>
  >()
  const rulesByWorkflow = new Map<string, string>()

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
    const workflowKey = `${projectId}:${workflowId}`
    const listed = workflows.items().find((item) => item.id === workflowId && item.projectId === projectId)
    const known = rulesByWorkflow.get(workflowKey)
    if (!listed && known !== undefined) return known
    try {
      const workflow = listed ?? (await getWorkflow(token, projectId, workflowId))
      const rules = workflow.workflowRules ?? ''
      rulesByWorkflow.set(workflowKey, rules)
      return rules
    } catch (error) {
      warn('workflow_context_load_failed', { projectId, workflowId }, error)
      return ''
    }
  }

  return async ({ projectId, workflowId }: RemoteCommand) => {
    const token = session.token()
    const [project, rules] = await Promise.all([
      projectContext(token, projectId),
      workflowRules(token, projectId, workflowId),
    ])
    return { ...project, workflowRules: rules }
  }
}
