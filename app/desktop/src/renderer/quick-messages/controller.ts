import type { AgentModelOption } from '@quillmere/domain/catalog'
import { DEFAULT_AGENT_MODEL } from '@quillmere/domain/catalog'
import type { AuthSession, QuickMessageWorkspace } from '@quillmere/domain/cloud-records'
import type { AgentRuntimeRegistry } from '@quillmere/domain/registry'
import {
  type AgentSelection,
  agentSelectionFingerprint,
  type PersistedAgentSelectionResult,
  resolvePersistedAgentSelection,
} from '@quillmere/domain/selection'
import type { ImageAttachment } from '@quillmere/domain/shell-records'
import { batch, createComputed, createMemo, createSignal, onCleanup, untrack } from 'solid-js'
import type { AgentTurnRuntimeController } from '../conversation/turn-runtime.ts'
import { messageOf } from '../lib/log.ts'
import { createTaskMap } from '../lib/task-map.ts'
import {
  DEFAULT_AGENT_SELECTION_V2,
  DEFAULT_THINKING_LEVEL,
  isAgentSelectionBalanceBlocked,
} from '../models/lookup.ts'
import { openChats } from './chats.ts'
import { createCloudSync } from './cloud-sync.ts'
import { createQuickMessageDraft } from './draft.ts'
import { orderQuickMessageConversations } from './merge.ts'
import { prepareQuickMessageRequest } from './prompt.ts'
import {
  createLocalConversation,
  type ModelChoice,
  normalizeQuickMessageWorkspace,
  queuedRequestPreview,
  updateTimestamp,
} from './records.ts'
import { normalizeHistoryList } from './stored.ts'
import { createTurns } from './turns.ts'

export interface QuickMessageControllerOptions {
  authSession: () => AuthSession | null
  /** The page's store of running turns. */
  agentTurnRuntime: AgentTurnRuntimeController
  customModels: () => readonly AgentModelOption[]
  modelRegistry: () => AgentRuntimeRegistry
  balanceUsdCents: () => number | null
  onInsufficientBalance: () => void
}

const usualChoice: ModelChoice = {
  model: DEFAULT_AGENT_MODEL,
  thinkingLevel: DEFAULT_THINKING_LEVEL,
  selection: DEFAULT_AGENT_SELECTION_V2,
}

/** The chats of one user. They go on while their page is closed, and also while another user is signed in: then
 * nothing is sent, and what was under way ends in their files. */
export function createQuickMessageController(userId: string, options: QuickMessageControllerOptions) {
  const chats = openChats(userId)
  const [error, setError] = createSignal('')
  const [isLoaded, setLoaded] = createSignal(false)
  /** The page is shown, with the open chat. */
  const [isShown, setShown] = createSignal(false)
  const completed = createTaskMap<true>()
  const session = () => {
    const signedIn = untrack(options.authSession)
    return signedIn?.user.id === userId ? signedIn : undefined
  }
  const sync = createCloudSync(chats, { token: () => session()?.session.token, setError })

  // The list

  const conversations = createMemo(() =>
    orderQuickMessageConversations(
      chats.conversations.value().filter(({ id }) => !chats.unfinishedOf(id)?.isDeleted),
      chats.view.value().pinnedConversationIds,
    ),
  )
  const activeConversationId = () => chats.view.value().activeConversationId
  const activeConversation = createMemo(() =>
    conversations().find((conversation) => conversation.id === activeConversationId()),
  )
  const activeMessages = createMemo(() => {
    const id = activeConversation()?.id
    return id ? chats.timelineOf(id).value() : []
  })
  const activate = (id: string) =>
    chats.view.change((state) =>
      state.activeConversationId === id ? state : { ...state, activeConversationId: id },
    )
  createComputed(() => {
    if (isLoaded() && !activeConversation()) activate(conversations()[0]?.id ?? '')
  })
  const clearNotice = (id: string) => completed.delete(id)

  function createConversation(): string | undefined {
    const choice = untrack(activeChoice)
    const model = resolved(untrack(() => resolve(choice)).ok ? choice : usualChoice)
    if (!model) return
    const conversation = createLocalConversation({ ...model.legacy, selection: model.selection })
    batch(() => {
      chats.changeUnfinished(conversation.id, (work) => ({ ...work, isNew: true }))
      chats.conversations.change((list) => [conversation, ...list])
      activate(conversation.id)
    })
    void sync.push(conversation.id)
    return conversation.id
  }

  // Models

  /** For the next chat, chosen while there is none. */
  const [chosen, setChosen] = createSignal<ModelChoice>(usualChoice)
  const activeChoice = createMemo((): ModelChoice => activeConversation() ?? chosen())

  function resolve(choice: Partial<ModelChoice> = {}): PersistedAgentSelectionResult {
    const { selection, model, thinkingLevel } = choice
    return resolvePersistedAgentSelection({
      selection,
      model: model || DEFAULT_AGENT_MODEL,
      thinkingLevel: thinkingLevel || DEFAULT_THINKING_LEVEL,
      customModels: options.customModels(),
      registry: options.modelRegistry(),
    })
  }
  function resolved(choice?: Partial<ModelChoice>) {
    const result = untrack(() => resolve(choice))
    if (result.ok) return result
    setError(result.error.message)
  }

  function maySend(choice: Partial<ModelChoice> | undefined): boolean {
    const model = resolved(choice)
    if (!model) return false
    if (!isAgentSelectionBalanceBlocked(model.resolved, untrack(options.balanceUsdCents))) return true
    options.onInsufficientBalance()
    return false
  }

  const turns = createTurns(chats, {
    session,
    sync,
    agentTurnRuntime: options.agentTurnRuntime,
    setError,
    maySend,
    activeId: () => untrack(activeConversationId),
    shownIds: () => untrack(conversations).map(({ id }) => id),
    onEnd(id) {
      if (!untrack(isShown) || id !== untrack(activeConversationId)) completed.set(id, true)
    },
  })

  function recordWorkspaceHistory(workspace: QuickMessageWorkspace): void {
    chats.workspaceHistory.change((history) => {
      const { localPaths, sshTargets, remotePaths } = history
      return workspace.kind === 'local'
        ? { ...history, localPaths: normalizeHistoryList([workspace.path, ...localPaths]) }
        : {
            ...history,
            sshTargets: normalizeHistoryList([workspace.target, ...sshTargets]),
            remotePaths: normalizeHistoryList([workspace.path, ...remotePaths]),
          }
    })
  }

  // Loading

  let loading: Promise<void> | undefined
  /** Reads what is kept here, once, and takes up what was not finished. */
  const load = () => {
    loading ??= chats.load().then(
      () => void setLoaded(true),
      (error) => {
        loading = undefined
        setError(messageOf(error) || 'Failed to load quick messages.')
      },
    )
    return loading
  }
  async function resume(): Promise<void> {
    await load()
    for (const [id, { turn }] of Object.entries(untrack(chats.unfinished.value))) {
      if (turn) void turns.lookAfter(id)
      void sync.push(id)
    }
  }

  // Before a reload only the first event can still reach the main process, before a closing window only the second.
  const lastEvents = ['beforeunload', 'pagehide'] as const
  for (const event of lastEvents) globalThis.window?.addEventListener(event, chats.saveTimelines)
  onCleanup(() => {
    for (const event of lastEvents) globalThis.window?.removeEventListener(event, chats.saveTimelines)
    chats.saveTimelines()
  })

  return {
    userId,
    draft: createQuickMessageDraft(userId, activeConversationId),
    conversations,
    isLoaded,
    activeConversation,
    activeConversationId,
    activeChoice,
    activeWorkspace: createMemo(() => normalizeQuickMessageWorkspace(activeConversation())),
    workspaceHistory: chats.workspaceHistory.value,
    activeMessages,
    /** Without an answer that has nothing to show yet. */
    shownMessages: createMemo(() =>
      activeMessages().filter(
        ({ role, body, attachments }) => role !== 'assistant' || body.trim() || attachments?.length,
      ),
    ),
    activeMessagePage: () => sync.pageOf(activeConversationId()),
    activeQueuedRequestPreviews: createMemo(() =>
      turns.queueOf(activeConversationId()).map(queuedRequestPreview),
    ),
    hasCompletedConversationNotice: (id: string) => completed.get(id) === true,
    completedConversationNoticeCount: () => Object.keys(completed.all()).length,
    isSending: createMemo(() => turns.isSending(activeConversationId())),
    activeSendingStartedAt: () => turns.turnOf(activeConversationId())?.startedAt,
    error,
    setError,
    refreshingConversations: sync.refreshing,
    refreshConversations: sync.refreshConversations,
    hydrateMessages: sync.hydrateMessages,
    resume,
    /** The page opens or closes. */
    show(shown: boolean): void {
      setShown(shown)
      if (!shown) return
      clearNotice(untrack(activeConversationId))
      void load().then(() => sync.refreshConversations({ clearError: false }))
    },

    startNewConversation: createConversation,
    selectConversation(id: string): void {
      batch(() => {
        activate(id)
        clearNotice(id)
      })
    },
    isConversationPinned: (id: string) => chats.view.value().pinnedConversationIds.includes(id),
    toggleConversationPinned: (id: string) =>
      chats.view.change((state) => {
        const others = state.pinnedConversationIds.filter((pin) => pin !== id)
        const isPinned = others.length < state.pinnedConversationIds.length
        return { ...state, pinnedConversationIds: isPinned ? others : [id, ...others] }
      }),
    renameConversation(id: string, title: string): void {
      if (!title.trim()) return
      chats.changeConversation(id, { title: title.trim() })
      void sync.push(id)
    },
    /** It is gone from the page at once, and from the cloud as soon as that can be reached. */
    deleteConversation(id: string): void {
      if (turns.isSending(id))
        return void setError('Stop the running quick message before deleting this chat.')
      clearNotice(id)
      chats.changeUnfinished(id, (work) => ({ ...work, isDeleted: true }))
      void sync.push(id)
    },

    setModelSelectionV2(selection: AgentSelection): void {
      const conversation = untrack(activeConversation)
      const model = resolved({ selection })
      if (!model) return
      if (!conversation) return void setChosen({ ...model.legacy, selection: model.selection })
      const { selection: current } = conversation
      if (current && agentSelectionFingerprint(current) === agentSelectionFingerprint(model.selection)) return
      const { id } = conversation
      batch(() => {
        // The thread of an agent knows only the model that it was started with.
        chats.changeConversation(id, {
          selection: model.selection,
          ...model.legacy,
          codexThreadId: undefined,
          codexSessionId: undefined,
          ...updateTimestamp(),
        })
        chats.changeUnfinished(id, (work) => ({
          ...work,
          ...(work.turn && { turn: { ...work.turn, otherModel: true } }),
        }))
      })
      void sync.push(id)
    },
    setWorkspace(workspace: QuickMessageWorkspace): void {
      const id = untrack(activeConversation)?.id ?? createConversation()
      if (!id) return
      batch(() => {
        chats.changeConversation(id, {
          workspace,
          ...(workspace.kind === 'local' && { localWorkspacePath: workspace.path }),
          ...updateTimestamp(),
        })
        chats.changeUnfinished(id, (work) => ({
          ...work,
          ...(work.turn && { turn: { ...work.turn, otherWorkspace: true } }),
        }))
      })
      recordWorkspaceHistory(workspace)
      void sync.push(id)
    },
    recordWorkspaceHistory,

    /** Whether the message was taken: it is sent, or waits for the turn before it. */
    send(text: string, attachments: ImageAttachment[] = []): boolean {
      const conversation = untrack(activeConversation)
      if (!conversation || !session() || !(text.trim() || attachments.length)) return false
      const model = resolved(conversation)
      if (!model || !maySend(conversation)) return false
      clearNotice(conversation.id)
      return turns.submit(
        prepareQuickMessageRequest({
          conversationId: conversation.id,
          body: text,
          attachments,
          ...model.legacy,
          selection: model.selection,
        }),
      )
    },
    stop: () => turns.stop(untrack(activeConversationId)),
    removeQueuedRequest: (conversationId: string, requestId: string) =>
      chats.setQueue(conversationId, (queue) => queue.filter(({ id }) => id !== requestId)),
    loadOlderMessages: () => sync.loadOlderMessages(untrack(activeConversationId)),
  }
}

export type QuickMessageController = ReturnType<typeof createQuickMessageController>
