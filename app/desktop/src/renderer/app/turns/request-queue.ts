import type { Task } from '@quillmere/domain/cloud-records'
import { createEffect, on } from 'solid-js'
import { followSignIn } from '../../cloud/account.ts'
import { logRendererEvent, messageOf } from '../../lib/log.ts'
import { scheduleRendererTask } from '../../lib/scheduler.ts'
import { buildTaskRuntimePrompt } from '../../workspace/task-prompts.ts'
import type { Page } from '../page.ts'
import { REMOTE_COMMAND_SYNC_INTERVAL_MS, type RemoteCommandWorker } from '../remote-commands/worker.ts'
import { findTask } from './message-sync.ts'
import {
  IMAGES_ONLY,
  type QueueSelection,
  restoreTaskQueueRequest,
  takeTaskQueueRequest,
} from './queue-rules.ts'
import type { QueuedTaskRequest, TaskPromptContext, TaskPromptOptions } from './records.ts'
import { createRequestsUnderway } from './requests-underway.ts'

export type RemoteCommandReports = Pick<
  RemoteCommandWorker,
  'queueRemoteCommandReport' | 'confirmRemoteCommandSent'
>

interface Options {
  remoteCommands: RemoteCommandReports
  /** Whether the task takes a prompt now. */
  maySend: (task: Task) => boolean
  /** False when the request was not consumed; then it waits again. */
  sendPrompt: (request: QueuedTaskRequest) => Promise<boolean>
  /** Requests wait for the turn of this task. */
  onWaiting: (taskId: string) => void
}

const log = (event: string, details: Record<string, unknown>) =>
  logRendererEvent('info', 'agent.renderer', event, details)

/** Every prompt of a task goes through its queue, one at a time: so none is sent twice, and one that cannot be sent
 * now is still there. */
export function createRequestQueue(page: Page, { remoteCommands, maySend, sendPrompt, onWaiting }: Options) {
  const { queuedRequestsByTask, queuedDrainInFlightByTask } = page.taskRecords
  /** Drains that were asked for while another one was under way. */
  const dueDrains = new Map<string, QueueSelection>()
  const underway = createRequestsUnderway(page.session.userId)

  const queueOf = (taskId: string) => queuedRequestsByTask.get(taskId) ?? []
  const isSending = (taskId: string) => queuedDrainInFlightByTask.get(taskId) === true
  const isRunning = (taskId: string) => page.isTaskTurnRunningForTask(taskId)

  function setQueue(taskId: string, queue: readonly QueuedTaskRequest[]): void {
    queuedRequestsByTask.update(taskId, () => (queue.length ? queue : undefined))
    if (queue.length) onWaiting(taskId)
  }

  /** Sends a prompt, or lets it wait behind the turn and the prompts that came before. False for an empty one. */
  function submitPrompt(task: Task, options: TaskPromptOptions, context: TaskPromptContext): boolean {
    const request = createRequest(task, options, context)
    if (!request.visibleBody.trim() && !request.runtimePrompt.trim()) return false
    const queue = queueOf(task.id)
    const waits = queue.length > 0 || isSending(task.id) || isRunning(task.id)
    setQueue(task.id, [...queue, request])
    if (waits)
      log('queued_request_added', {
        taskId: task.id,
        requestId: request.id,
        queueLength: queue.length + 1,
        attachmentCount: request.attachments.length,
      })
    else void drainQueuedTaskRequest(task.id, 'next')
    return true
  }

  async function drainQueuedTaskRequest(taskId: string, selection: QueueSelection): Promise<void> {
    if (isSending(taskId)) return void dueDrains.set(taskId, selection)
    const taken = isRunning(taskId) ? undefined : takeTaskQueueRequest(queueOf(taskId), selection)
    if (!taken) return
    const { selected, remaining, discarded } = taken
    queuedDrainInFlightByTask.set(taskId, true)
    setQueue(taskId, remaining)
    for (const request of discarded) {
      underway.forget(request)
      const reason = 'Queued request superseded by the latest request after stop.'
      remoteCommands.queueRemoteCommandReport(request.remoteCommand, 'command_failed', reason)
    }
    const details = {
      taskId,
      requestId: selected.id,
      discarded: discarded.length,
      remaining: remaining.length,
    }
    log(drainEvents[typeof selection === 'object' ? 'chosen' : selection], details)

    const stillSignedIn = followSignIn()
    const consumed = await sendRequest(selected)
    const due = dueDrains.get(taskId)
    dueDrains.delete(taskId)
    // Signing out has emptied the records, which may be another user's by now.
    if (!stillSignedIn()) return
    if (!consumed) setQueue(taskId, restoreTaskQueueRequest(queueOf(taskId), taken))
    queuedDrainInFlightByTask.delete(taskId)
    if (due) void drainQueuedTaskRequest(taskId, due)
  }

  async function sendRequest(request: QueuedTaskRequest): Promise<boolean> {
    const task = findTask(page, request.task.id) ?? request.task
    // The cloud must not hear that a prompt is sent which then waits for its user.
    if (!maySend(task)) return false
    const kept = underway.keep(request)
    const consumed = await handOver({ ...request, task }, kept)
    // What waits again is not kept, unless the cloud may count on it.
    if (consumed || !request.remoteCommand) underway.forget(request)
    return consumed
  }

  async function handOver(request: QueuedTaskRequest, kept: Promise<void>): Promise<boolean> {
    const { id: requestId, task, remoteCommand } = request
    try {
      if (remoteCommand) {
        await kept
        const confirmed = await remoteCommands.confirmRemoteCommandSent(remoteCommand)
        if (confirmed === 'cancelled') return true
        if (confirmed === 'retry') {
          scheduleQueuedTaskDrain(task.id, REMOTE_COMMAND_SYNC_INTERVAL_MS)
          return false
        }
      }
      return await sendPrompt(request)
    } catch (error) {
      const details = { taskId: task.id, requestId, message: messageOf(error) }
      logRendererEvent('error', 'agent.renderer', 'queued_request_failed', details)
      return false
    }
  }

  /** Sends what the page before this one could not hand over any more. */
  async function resume(userId: string): Promise<void> {
    if (!userId) return
    const [left] = await Promise.all([underway.left(), page.workspaceBindings.loadForCurrentUser()])
    if (page.session.userId() !== userId) return
    for (const request of left) {
      const { id: requestId, task } = request
      setQueue(task.id, [request, ...queueOf(task.id)])
      void drainQueuedTaskRequest(task.id, { requestId })
    }
  }
  createEffect(on(page.session.userId, resume))

  function scheduleQueuedTaskDrain(taskId: string, delayMs: number): void {
    const task = () => void drainQueuedTaskRequest(taskId, 'next')
    scheduleRendererTask({ key: `queued-task:drain:${taskId}`, delayMs, task })
  }

  return {
    submitPrompt,
    hasQueuedRequests: (taskId: string) => queueOf(taskId).length > 0,
    isSending,
    /** A prompt of the task has left the queue, also in the page before this one, and its agent may not have it. */
    isUnderway: async (taskId: string) => (await underway.left()).some(({ task }) => task.id === taskId),
    drainNextQueuedRequest: (taskId: string) => drainQueuedTaskRequest(taskId, 'next'),
    /** The earlier ones are dropped. */
    drainLatestQueuedRequest: (taskId: string) => drainQueuedTaskRequest(taskId, 'latest'),
    sendQueuedTaskRequestNow: (taskId: string, requestId: string) =>
      drainQueuedTaskRequest(taskId, { requestId }),
    removeQueuedTaskRequest(taskId: string, requestId: string): void {
      const queue = queueOf(taskId)
      const removed = queue.find(({ id }) => id === requestId)
      if (removed) underway.forget(removed)
      setQueue(
        taskId,
        queue.filter((request) => request !== removed),
      )
      log('queued_request_removed', { taskId, requestId })
    },
  }
}

export type RequestQueue = ReturnType<typeof createRequestQueue>

const drainEvents = {
  next: 'queued_request_drained',
  latest: 'queued_latest_request_drained',
  chosen: 'queued_request_sent_now',
}

function createRequest(
  task: Task,
  options: TaskPromptOptions,
  context: TaskPromptContext,
): QueuedTaskRequest {
  const { composerText = '', attachments = [], includeGitOperationContext = true, remoteCommand } = options
  return {
    id: `queued-request-${crypto.randomUUID()}`,
    task,
    visibleBody: options.visibleBody ?? (composerText.trim() || (attachments.length ? IMAGES_ONLY : '')),
    runtimePrompt: options.runtimePrompt ?? buildTaskRuntimePrompt(composerText, attachments),
    attachments,
    includeGitOperationContext,
    remoteCommand,
    context,
  }
}
