import type { AuthSession, Task, TaskOperation } from '@quillmere/domain/cloud-records'
import type { ImageAttachment } from '@quillmere/domain/shell-records'
import { bindingWorktreePath } from '@quillmere/domain/workspace-location'
import type { AgentTurnChangeSummary, TaskWorkspaceBinding } from '@quillmere/domain/workspace-records'
import { batch, onCleanup, untrack } from 'solid-js'
import { normalizeMessageDurationMs } from '../lib/time.ts'
import {
  isStaleWorkingSession,
  sessionRuntimeFields,
  type TaskAgentSession,
  type TaskAgentStatus,
} from './agent-session.ts'
import {
  areAgentMessagesEqual,
  isVisiblePersistedMessage,
  mergeAgentAttachments,
  mergeTaskMessageList,
} from './merge.ts'
import { createNewMessages } from './new-messages.ts'
import { createSignedInConversations } from './signed-in-conversations.ts'
import {
  formatTaskOperationFallbackBody,
  isTaskChatMessage,
  type TaskChatItem,
  type TaskOperationItem,
  type TaskTimelineItem,
  taskOperationMessageId,
  withValues,
} from './timeline.ts'
import type { LocalMessagePageState } from './user-conversations.ts'

type Binding = TaskWorkspaceBinding | null | undefined
interface SaveOptions {
  /** Shows the "Saved" label once the change is on disk. */
  showSaved: boolean
}

/** The conversations of the signed-in user's tasks. */
export interface TaskAgentController {
  /** Answers the tasks whose turn had not ended when the page before this one did. */
  loadForCurrentUser(): Promise<readonly string[]>
  /** Shows the newest stored messages. */
  hydrateMessagesForTask(taskId: string): Promise<void>
  /** Shows the stored messages before these, and answers whether there were any. */
  loadOlderLocalMessages(taskId: string): Promise<boolean>
  /** By task id. */
  localMessagePages(): Readonly<Record<string, LocalMessagePageState>>
  messagesForTask(taskId: string): TaskTimelineItem[]
  /** What the cloud does not have yet, or not as it is here. */
  messagesForRemote(taskId: string): TaskTimelineItem[]
  chatMessagesForTask(taskId: string): TaskChatItem[]
  statusForTask(taskId: string): TaskAgentStatus
  sessionForTask(taskId: string): TaskAgentSession | undefined
  savedVisible(): boolean
  ensureSession(taskId: string, binding: Binding): TaskAgentSession | undefined
  /** Answers the prompt for the agent, or false when there is nothing to send or no worktree to work in. With an id
   * of its own the message is there once, however often it begins. */
  beginPrompt(
    task: Pick<Task, 'id'>,
    binding: Binding,
    prompt: string,
    options?: { messageId?: string; messageBody?: string; attachments?: ImageAttachment[] },
  ): string | false
  /** A turn that the page before this one has begun goes on. */
  continuePrompt(taskId: string, binding: Binding): void
  /** Answers the id of the answer's item. */
  completePrompt(
    task: Pick<Task, 'id'>,
    binding: Binding,
    body: string,
    attachments?: ImageAttachment[],
    durationMs?: number,
  ): string
  failPrompt(task: Pick<Task, 'id'>, binding: Binding, message: string): void
  /** Keeps what has been streamed when the agent is found idle; answers the id of its item. */
  reconcilePromptAfterRuntimeIdle(taskId: string, binding: Binding, durationMs?: number): string | undefined
  appendSystemMessage(taskId: string, body: string, options?: SaveOptions): void
  upsertTaskOperation(taskId: string, payload: TaskOperation, options?: SaveOptions): void
  attachCodexThread(taskId: string, binding: Binding, threadId: string): TaskAgentSession | undefined
  appendAssistantDelta(taskId: string, delta: string): void
  hasAssistantStream(taskId: string): boolean
  attachChangeSummaryToAssistantMessage(
    taskId: string,
    messageId: string,
    changeSummary: AgentTurnChangeSummary,
  ): boolean
  /** Takes over what the cloud has. */
  mergeMessages(taskId: string, incoming: TaskTimelineItem[], options?: SaveOptions): void
  /** A reply without an agent. */
  sendPreviewPrompt(task: Pick<Task, 'id'>, binding: Binding, prompt: string): boolean
  stopPrompt(task: Pick<Task, 'id'>, durationMs?: number): void
  appendMessage(taskId: string, item: TaskTimelineItem, options?: SaveOptions): void
  showSavedLabel(): void
  /** Writes what waits to be written, and answers whether everything is on disk. */
  save(): Promise<boolean>
  /** For signing out: everything is saved, and nothing stays in memory. */
  reset(): void
  /** For the end of the page. */
  flushPendingSave(): void
}

interface Options {
  /** Whether a turn of the task is still in progress. */
  isActiveTurn?: (taskId: string) => boolean
}

const PREVIEW_REPLY_MS = 900
const STOPPED = 'Current request stopped. The Codex session remains connected for the next instruction.'

export function createTaskAgentController(
  authSession: () => AuthSession | null | undefined,
  { isActiveTurn = () => false }: Options = {},
): TaskAgentController {
  const { shown, current, close, savedVisible, showSavedLabel, showSavedLabelWhenSaved } =
    createSignedInConversations(authSession)
  const newMessages = createNewMessages()
  const previewReplies = new Map<string, ReturnType<typeof setTimeout>>()
  /** What the cloud has as it is here. Sent again, it would undo what another machine has changed there since. */
  const cloudCopies = new WeakSet<TaskTimelineItem>()

  // Reading

  function messagesForTask(taskId: string): TaskTimelineItem[] {
    const conversations = taskId ? shown() : undefined
    if (!conversations) return []
    const items = conversations.shownItems(taskId).filter(isVisiblePersistedMessage)
    const stream = conversations.streams.get(taskId)
    return stream ? mergeTaskMessageList(items, [stream]) : items
  }

  /** An answer that is still being written is left out: the cloud would keep it even if the turn fails. */
  const messagesForRemote = (taskId: string) =>
    untrack(() => {
      const streamId = streamOf(taskId)?.id
      return messagesForTask(taskId).filter(
        (item) => item.id !== streamId && item.body.trim() && !cloudCopies.has(item),
      )
    })

  const sessionForTask = (taskId: string) => shown()?.sessionOf(taskId)
  const statusForTask = (taskId: string) => sessionForTask(taskId)?.status ?? 'idle'
  const streamOf = (taskId: string) => untrack(() => shown()?.streams.get(taskId))

  // Messages

  function change(
    taskId: string,
    update: (items: TaskTimelineItem[]) => TaskTimelineItem[],
    { showSaved }: SaveOptions = { showSaved: true },
  ): void {
    const conversations = current()
    if (!taskId || !conversations) return
    conversations.changeItems(taskId, update)
    if (showSaved) showSavedLabelWhenSaved(conversations)
  }

  const appendMessage = (taskId: string, item: TaskTimelineItem, options?: SaveOptions) =>
    change(taskId, (items) => mergeTaskMessageList(items, [item]), options)

  function upsertTaskOperation(taskId: string, payload: TaskOperation, options?: SaveOptions): void {
    if (!payload.operationId || !payload.title.trim()) return
    const fresh: TaskOperationItem = {
      ...newMessages.note(formatTaskOperationFallbackBody(payload)),
      id: taskOperationMessageId(payload.operationId),
      kind: 'operation',
      role: 'system',
      payload,
    }
    change(
      taskId,
      (items) => {
        const held = items.find(({ id }) => id === fresh.id)
        if (!held) return mergeTaskMessageList(items, [fresh])
        const { createdAt, createdAtIso } = held
        return items.map((item) => (item === held ? { ...fresh, createdAt, createdAtIso } : item))
      },
      options,
    )
  }

  function attachChangeSummaryToAssistantMessage(
    taskId: string,
    messageId: string,
    changeSummary: AgentTurnChangeSummary,
  ): boolean {
    const isAnswer = (item: TaskTimelineItem): item is TaskChatItem =>
      item.id === messageId && isTaskChatMessage(item) && item.role === 'assistant'
    if (!(changeSummary.totalFiles > 0) || !untrack(() => messagesForTask(taskId)).some(isAnswer))
      return false
    change(taskId, (items) => items.map((item) => (isAnswer(item) ? { ...item, changeSummary } : item)))
    return true
  }

  function mergeMessages(
    taskId: string,
    incoming: TaskTimelineItem[],
    options: SaveOptions = { showSaved: false },
  ): void {
    const usable = incoming.filter(({ id, body }) => id && typeof body === 'string' && body.trim())
    if (!usable.length) return
    const remote = new Map(usable.map((item) => [item.id, item]))
    const merge = (items: TaskTimelineItem[]) => {
      const merged = mergeTaskMessageList(items, usable)
      for (const item of merged) {
        const copy = remote.get(item.id)
        if (copy && areAgentMessagesEqual(item, copy)) cloudCopies.add(item)
      }
      return merged
    }
    change(taskId, merge, options)
  }

  // The streamed answer

  function appendAssistantDelta(taskId: string, delta: string): void {
    const conversations = current()
    if (!taskId || !delta || !conversations) return
    // The last pieces may come after the end of their turn. Its answer has them, or was stopped before them.
    const late = conversations.ended.has(taskId) && !untrack(() => isActiveTurn(taskId))
    if (late) return
    conversations.streams.update(taskId, (stream) =>
      stream ? { ...stream, body: stream.body + delta } : newMessages.streamedAnswer(taskId, delta),
    )
  }

  /** Makes the streamed text, or the one that replaces it, a message. Answers its id. */
  function commitAssistantStream(
    taskId: string,
    durationMs?: number,
    finalBody = '',
    attachments: ImageAttachment[] = [],
  ): string | undefined {
    const stream = streamOf(taskId)
    const body = finalBody.trim() || stream?.body.trim()
    if (!stream || !body) {
      discardAssistantStream(taskId)
      return undefined
    }
    batch(() => {
      discardAssistantStream(taskId)
      appendMessage(taskId, answerWith({ ...stream, body }, attachments, durationMs))
    })
    return stream.id
  }
  const discardAssistantStream = (taskId: string) => current()?.streams.delete(taskId)

  // Sessions

  function beginTurn(taskId: string, binding: Binding): void {
    const conversations = current()
    conversations?.ended.delete(taskId)
    conversations?.changeSessionOf(taskId, () => ({ ...sessionRuntimeFields(binding), status: 'working' }))
  }

  function endTurn(taskId: string, binding?: Binding, status: TaskAgentStatus = 'connected'): void {
    cancelPreviewReply(taskId)
    const conversations = current()
    conversations?.ended.add(taskId)
    conversations?.changeSessionOf(taskId, () => ({ ...sessionRuntimeFields(binding), status }))
  }

  function ensureSession(taskId: string, binding: Binding): TaskAgentSession | undefined {
    if (!taskId) return undefined
    const turnRuns = untrack(() => isActiveTurn(taskId))
    const settled = bindingWorktreePath(binding) ? 'connected' : undefined
    return current()?.changeSessionOf(taskId, (session) => {
      const { status, runtime, codexThreadId } = session
      const changes = { ...sessionRuntimeFields(binding), status: settled ?? status }
      if (status !== 'working') return changes
      if (turnRuns || !isStaleWorkingSession(session)) return {}
      return { ...changes, status: settled ?? 'idle', runtime, codexThreadId }
    })
  }

  function attachCodexThread(
    taskId: string,
    binding: Binding,
    threadId: string,
  ): TaskAgentSession | undefined {
    if (!threadId) return undefined
    return current()?.changeSessionOf(taskId, ({ status }) => ({
      ...sessionRuntimeFields(binding),
      status: status === 'working' ? status : 'connected',
      runtime: 'codex-app-server',
      codexThreadId: threadId,
    }))
  }

  // The road of a prompt

  /** Shows all changes together and writes them without waiting for more: a prompt and its answer must survive a
   * sudden end. */
  function atOnce<T>(changes: () => T): T {
    const result = batch(changes)
    void current()?.save()
    return result
  }

  const beginPrompt: TaskAgentController['beginPrompt'] = (task, binding, prompt, options = {}) => {
    const user = untrack(authSession)?.user
    const text = prompt.trim()
    if (!text || !bindingWorktreePath(binding) || !user) return false
    const { messageId, messageBody = '', attachments = [] } = options
    atOnce(() => {
      discardAssistantStream(task.id)
      beginTurn(task.id, binding)
      const message = newMessages.fromUser(user, messageBody.trim() || text, attachments)
      appendMessage(task.id, messageId ? { ...message, id: messageId } : message)
    })
    return text
  }

  const completePrompt: TaskAgentController['completePrompt'] = (
    task,
    binding,
    body,
    attachments = [],
    durationMs,
  ) =>
    atOnce(() => {
      const begun = interruptedAnswer(task.id, body)
      if (begun) current()?.streams.set(task.id, begun)
      const streamedId = commitAssistantStream(task.id, durationMs, body, attachments)
      endTurn(task.id, binding)
      if (streamedId) return streamedId
      const withoutText = attachments.length ? 'Generated image.' : 'Agent completed without a text response.'
      const answer = newMessages.answer(body.trim() || withoutText)
      appendMessage(task.id, answerWith(answer, attachments, durationMs))
      return answer.id
    })

  /** What was kept of the same answer when the page was closed in the middle of it. */
  function interruptedAnswer(taskId: string, body: string): TaskChatItem | undefined {
    const last = untrack(() => shown()?.shownItems(taskId))?.findLast(isTaskChatMessage)
    const isBegun = last?.role === 'assistant' && !last.durationMs && body.startsWith(last.body)
    return isBegun ? last : undefined
  }

  const failPrompt: TaskAgentController['failPrompt'] = (task, binding, message) =>
    atOnce(() => {
      discardAssistantStream(task.id)
      appendMessage(task.id, newMessages.failure(message))
      endTurn(task.id, binding)
    })

  function stopPrompt({ id }: Pick<Task, 'id'>, durationMs?: number): void {
    if (untrack(() => statusForTask(id)) !== 'working') return
    atOnce(() => {
      commitAssistantStream(id, durationMs)
      endTurn(id)
      appendMessage(id, newMessages.stopNote(STOPPED))
    })
  }

  function reconcilePromptAfterRuntimeIdle(
    taskId: string,
    binding: Binding,
    durationMs?: number,
  ): string | undefined {
    if (!taskId) return undefined
    return atOnce(() => {
      endTurn(taskId, binding, bindingWorktreePath(binding) ? 'connected' : 'idle')
      return commitAssistantStream(taskId, durationMs)
    })
  }

  const sendPreviewPrompt: TaskAgentController['sendPreviewPrompt'] = (task, binding, prompt) => {
    if (beginPrompt(task, binding, prompt) === false) return false
    const started = Date.now()
    const session = untrack(() => sessionForTask(task.id))
    cancelPreviewReply(task.id)
    const reply = () => {
      const { sessionId, status } = sessionForTask(task.id) ?? {}
      if (status !== 'working' || sessionId !== session?.sessionId) return
      const text = `UI preview only. Attached session ${sessionId}. Agent runtime is not connected yet.`
      completePrompt(task, binding, text, [], Date.now() - started)
    }
    previewReplies.set(task.id, setTimeout(reply, PREVIEW_REPLY_MS))
    return true
  }
  function cancelPreviewReply(taskId: string): void {
    clearTimeout(previewReplies.get(taskId))
    previewReplies.delete(taskId)
  }

  /** The page may end in the middle of an answer. What is there by then stays. */
  function flushPendingSave(): void {
    const conversations = current()
    for (const taskId of Object.keys(untrack(() => conversations?.streams.all()) ?? {}))
      commitAssistantStream(taskId)
    void conversations?.save()
  }
  // Before a reload only the first event can still reach the main process, before a closing window only the second.
  const lastEvents = ['beforeunload', 'pagehide'] as const
  for (const event of lastEvents) globalThis.window?.addEventListener(event, flushPendingSave)
  onCleanup(() => {
    for (const event of lastEvents) globalThis.window?.removeEventListener(event, flushPendingSave)
    flushPendingSave()
  })

  return {
    loadForCurrentUser: async () => current()?.load() ?? [],
    hydrateMessagesForTask: async (taskId) => (taskId ? current()?.hydrate(taskId) : undefined),
    loadOlderLocalMessages: async (taskId) => (taskId && current()?.showOlder(taskId)) || false,
    localMessagePages: () => shown()?.pages.all() ?? {},
    messagesForTask,
    messagesForRemote,
    chatMessagesForTask: (taskId) => messagesForTask(taskId).filter(isTaskChatMessage),
    statusForTask,
    sessionForTask,
    savedVisible,
    ensureSession,
    beginPrompt,
    continuePrompt: beginTurn,
    completePrompt,
    failPrompt,
    reconcilePromptAfterRuntimeIdle,
    appendSystemMessage: (taskId, body, options) => {
      if (body.trim()) appendMessage(taskId, newMessages.note(body.trim()), options)
    },
    upsertTaskOperation,
    attachCodexThread,
    appendAssistantDelta,
    hasAssistantStream: (taskId) => streamOf(taskId) !== undefined,
    attachChangeSummaryToAssistantMessage,
    mergeMessages,
    sendPreviewPrompt,
    stopPrompt,
    appendMessage,
    showSavedLabel,
    save: async () => (await current()?.save()) ?? false,
    reset: close,
    flushPendingSave,
  }
}

function answerWith(answer: TaskChatItem, attachments: ImageAttachment[], durationMs?: number): TaskChatItem {
  return withValues({
    ...answer,
    attachments: mergeAgentAttachments(answer.attachments, attachments),
    durationMs: normalizeMessageDurationMs(durationMs),
  })
}
