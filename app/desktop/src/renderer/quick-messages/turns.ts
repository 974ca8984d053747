import type { QuickMessageTurnControlRequest } from '@quillmere/domain/agent-turn'
import type { AuthSession, QuickMessageConversation } from '@quillmere/domain/cloud-records'
import { type AgentSelection, agentSelectionFingerprint } from '@quillmere/domain/selection'
import { batch, onCleanup, type Setter } from 'solid-js'
import { type AgentTurnRuntimeController, isAgentTurnActive } from '../conversation/turn-runtime.ts'
import { getBridge } from '../lib/bridge.ts'
import { logRendererEvent, messageOf } from '../lib/log.ts'
import { scheduleRendererTask } from '../lib/scheduler.ts'
import { ofTask } from '../lib/task-map.ts'
import type { Chats } from './chats.ts'
import type { CloudPush } from './cloud-push.ts'
import { buildContextResume } from './prompt.ts'
import {
  NEW_CHAT_TITLE,
  normalizeQuickMessageWorkspace,
  type QueuedQuickMessageRequest,
  titleFromPrompt,
  updateTimestamp,
} from './records.ts'
import type { RunningTurn } from './stored.ts'
import { answered, failed, newMessages, type Outcome, STOPPED } from './turn-messages.ts'

const START_SYNC_DELAY_MS = 3000
const FINAL_SYNC_DELAY_MS = 250
const LOOK_AGAIN_MS = 3500
/** A kill in the middle of an answer costs no more than this of it. */
const SAVE_STREAM_MS = 2000

interface Options {
  /** Nothing while the user is signed out. */
  session: () => AuthSession | undefined
  cloud: CloudPush
  agentTurnRuntime: AgentTurnRuntimeController
  setError: Setter<string>
  /** Tells the user when not. */
  isAffordable: (request: QueuedQuickMessageRequest) => boolean
  /** The chat that is open, and all of them in the order in which they are shown. */
  activeId: () => string
  shownIds: () => string[]
  /** The turn of a chat is over. */
  onEnd: (id: string) => void
}

/** Sends requests to agents and puts the answers into their chats: one turn at a time in each, the next one after
 * every end of a turn. What runs is also kept on disk, so that a page that is loaded anew takes it up again. */
export function createTurns(chats: Chats, options: Options) {
  const { session, cloud, agentTurnRuntime, setError } = options
  /** The chats whose turn was started here, and whose answer is therefore on its way. */
  const awaited = new Set<string>()
  const stopped = new Set<string>()
  const asked = new Set<string>()

  const turnOf = (id: string) => chats.unfinishedOf(id)?.turn
  const isSending = (id: string): boolean =>
    turnOf(id) !== undefined || isAgentTurnActive(agentTurnRuntime.stateFor('quick_message', id))
  const queueOf = (id: string) => ofTask(chats.queues.value(), id) ?? []

  // The queue

  /** Sends a request, after those that wait already. */
  function submit(request: QueuedQuickMessageRequest): boolean {
    const id = request.conversationId
    if (!isSending(id) && !queueOf(id).length) return start(request)
    chats.setQueue(id, (queue) => [...queue, request])
    drain(id)
    return true
  }

  /** Sends one waiting request: the chat's own, or that of another one whose turn has ended unnoticed. */
  function drain(preferredId: string): void {
    const ids = [preferredId, options.activeId(), ...options.shownIds()]
    const id = ids.find((id) => chats.find(id) && !isSending(id) && queueOf(id).length)
    const [request] = id ? queueOf(id) : []
    if (request) start(request)
  }

  // A turn

  function start(request: QueuedQuickMessageRequest): boolean {
    const id = request.conversationId
    const conversation = chats.find(id)
    const signedIn = session()
    if (!conversation || !signedIn || isSending(id) || !options.isAffordable(request)) return false
    const { model, thinkingLevel, selection, body } = request
    const { prompt, answer } = newMessages(request, signedIn.user)
    const workspace = normalizeQuickMessageWorkspace(conversation)
    const isUntitled = !conversation.title || conversation.title === NEW_CHAT_TITLE
    // The user may have chosen another model while the request waited.
    const isOfChat = areSameChoice(conversation.selection ?? selection, selection)
    const turn = { answerId: answer.id, startedAt: Date.now(), ...(!isOfChat && { otherModel: true }) }
    awaited.add(id)
    stopped.delete(id)
    batch(() => {
      chats
        .timelineOf(id)
        .change((messages) => [...messages.filter((message) => message.id !== prompt.id), prompt, answer])
      chats.changeConversation(id, {
        title: isUntitled ? titleFromPrompt(body) : conversation.title,
        ...(isOfChat && { model, thinkingLevel, selection }),
        workspace,
        updatedAt: prompt.createdAt,
        updatedAtIso: prompt.createdAtIso,
      })
      chats.changeUnfinished(id, (work) => ({
        ...work,
        messages: [...work.messages, prompt.id, answer.id],
        turn,
      }))
    })
    cloud.pushSoon(id, START_SYNC_DELAY_MS)
    void ask(signedIn, isOfChat ? conversation : withoutThread(conversation), request, prompt.id)
      .catch((error) => failed(messageOf(error) || 'Quick message request failed.'))
      .then((outcome) => {
        finish(id, turn, outcome, Date.now() - turn.startedAt)
        drain(id)
      })
    return true
  }

  async function ask(
    { user, session: { token } }: AuthSession,
    conversation: QuickMessageConversation,
    request: QueuedQuickMessageRequest,
    promptId: string,
  ): Promise<Outcome> {
    const { id, codexThreadId } = conversation
    const timeline = chats.timelineOf(id)
    // An agent that works on a prompt which a sudden end has taken out of the chat would puzzle its user.
    await timeline.save()
    // Only now out of the queue: a kill in between must not lose it.
    chats.setQueue(id, (queue) => queue.filter((waiting) => waiting.id !== request.id))
    const agent = getBridge()?.agent
    if (!agent) return failed('Quick message runtime is unavailable.')
    // Nothing may wait from here to the request.
    if (stopped.has(id) || !session()) return failed(STOPPED)
    const messages = timeline.value()
    const earlier = messages.slice(
      0,
      messages.findIndex((message) => message.id === promptId),
    )
    return agent.startQuickMessageTurn({
      userId: user.id,
      authToken: token,
      conversationId: id,
      prompt: request.runtimePrompt,
      model: request.model,
      thinkingLevel: request.thinkingLevel,
      selection: request.selection,
      threadId: codexThreadId,
      workspace: normalizeQuickMessageWorkspace(conversation),
      contextResume: buildContextResume(codexThreadId, earlier),
    })
  }

  /** Whatever became of a turn, its chat gets the answer. */
  function finish(id: string, { answerId }: RunningTurn, outcome: Outcome, durationMs?: number): void {
    const turn = turnOf(id)
    if (turn?.answerId !== answerId) return
    const timeline = chats.timelineOf(id)
    awaited.delete(id)
    stopped.delete(id)
    batch(() => {
      timeline.change((messages) =>
        messages.map((message) =>
          message.id === answerId ? answered(message, outcome, durationMs) : message,
        ),
      )
      attachThreadId(id, outcome.threadId)
      if (!turn.otherWorkspace) applyFolder(id, outcome.cwd)
      chats.changeUnfinished(id, ({ turn: _, ...work }) => ({
        ...work,
        messages: [...new Set([...work.messages, answerId])],
      }))
      // The end of the turn may not have been told.
      if (isSending(id)) agentTurnRuntime.clearScope({ kind: 'quick_message', entityId: id })
    })
    void timeline.save()
    cloud.pushSoon(id, FINAL_SYNC_DELAY_MS)
    options.onEnd(id)
  }

  function attachThreadId(id: string, threadId: string | undefined): void {
    const turn = turnOf(id)
    if (threadId && turn && !turn.otherModel && chats.find(id)?.codexThreadId !== threadId)
      chats.changeConversation(id, { codexThreadId: threadId })
  }

  /** The chat names the folder that its turn has worked in. */
  function applyFolder(id: string, cwd = ''): void {
    const conversation = chats.find(id)
    const path = cwd.trim()
    const workspace = normalizeQuickMessageWorkspace(conversation)
    if (!conversation || workspace.kind !== 'local' || !path) return
    if (workspace.path === path && conversation.localWorkspacePath === path) return
    const changes = { workspace: { kind: 'local', path }, localWorkspacePath: path } as const
    chats.changeConversation(id, { ...changes, ...updateTimestamp() })
  }

  // Stopping, and turns that were found running

  const controlRequest = (
    { user, session: { token } }: AuthSession,
    conversation: QuickMessageConversation,
  ): QuickMessageTurnControlRequest => ({
    userId: user.id,
    authToken: token,
    conversationId: conversation.id,
    model: conversation.model,
    selection: conversation.selection,
    workspace: normalizeQuickMessageWorkspace(conversation),
  })

  /** The answer of a stopped turn comes as that of any other. */
  async function stop(id: string): Promise<void> {
    const signedIn = session()
    const conversation = chats.find(id)
    if (!signedIn || !conversation || !isSending(id)) return
    stopped.add(id)
    try {
      await getBridge()?.agent.cancelQuickMessageTurn(controlRequest(signedIn, conversation))
    } catch (error) {
      setError(messageOf(error))
    }
    await lookAfter(id)
  }

  /** Asks about a turn that the page before this one has started, until it has ended. */
  async function lookAfter(id: string, hasRun = false): Promise<void> {
    const turn = turnOf(id)
    const signedIn = session()
    const conversation = chats.find(id)
    const agent = getBridge()?.agent
    if (!turn || !signedIn || !conversation || !agent || awaited.has(id) || asked.has(id)) return
    asked.add(id)
    const status = await agent
      .getQuickMessageTurnStatus(controlRequest(signedIn, conversation))
      .catch((error) => logFailure(id, error))
    asked.delete(id)
    if (!status?.running) {
      // Nobody knows how long ago a turn ended that was over when it was asked about for the first time.
      const durationMs = hasRun ? Date.now() - turn.startedAt : undefined
      finish(id, turn, status?.missedResult ?? failed(STOPPED), durationMs)
      // A turn without a result ended with the application. What waits then is not sent unasked at the next start.
      if (status?.missedResult) drain(id)
      return
    }
    agentTurnRuntime.applySnapshot(status.runtime)
    attachThreadId(id, status.threadId)
    scheduleRendererTask({
      key: `quick-message:turn:${id}`,
      delayMs: LOOK_AGAIN_MS,
      task: () => void lookAfter(id, true),
    })
  }

  // What the main process tells

  const savedAt = new Map<string, number>()
  const { onQuickMessageAssistantDelta, onQuickMessageProgress } = getBridge()?.agent ?? {}
  const unsubscribe = [
    onQuickMessageAssistantDelta?.(({ conversationId: id, delta, threadId }) => {
      const turn = turnOf(id)
      if (!turn || !delta) return
      const timeline = chats.timelineOf(id)
      timeline.change((messages) =>
        messages.map((message) =>
          message.id === turn.answerId ? { ...message, body: message.body + delta, threadId } : message,
        ),
      )
      if (Date.now() - (savedAt.get(id) ?? 0) < SAVE_STREAM_MS) return
      savedAt.set(id, Date.now())
      void timeline.save()
    }),
    onQuickMessageProgress?.(({ conversationId, threadId }) => attachThreadId(conversationId, threadId)),
  ]
  onCleanup(() => {
    for (const stopListening of unsubscribe) stopListening?.()
  })

  return { isSending, turnOf, queueOf, submit, stop, lookAfter }
}

const areSameChoice = (one: AgentSelection, other: AgentSelection): boolean =>
  agentSelectionFingerprint(one) === agentSelectionFingerprint(other)

/** The agent thread of a chat knows only the model that it was started with. */
const withoutThread = (conversation: QuickMessageConversation): QuickMessageConversation => ({
  ...conversation,
  codexThreadId: undefined,
  codexSessionId: undefined,
})

const logFailure = (conversationId: string, error: unknown) =>
  logRendererEvent('warn', 'quick_messages', 'turn_status_failed', {
    conversationId,
    message: messageOf(error),
  })
