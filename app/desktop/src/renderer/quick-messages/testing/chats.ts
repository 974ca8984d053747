import type {
  AgentTurnStatus,
  QuickMessageAssistantDelta,
  QuickMessageTurnRequest,
  QuickMessageTurnResult,
} from '@quillmere/domain/agent-turn'
import type { AuthSession } from '@quillmere/domain/cloud-records'
import { AGENT_RUNTIME_REGISTRY } from '@quillmere/domain/registry'
import { createRoot, createSignal } from 'solid-js'
import { onTestFinished, vi } from 'vitest'
import type { DesktopBridge } from '../../../bridge/contract.ts'
import { createAgentTurnRuntimeController } from '../../conversation/turn-runtime.ts'
import { createQuickMessages } from '../quick-messages.ts'

type Answer = Partial<QuickMessageTurnResult>

/** An agent that answers when the test says so. */
export function useAgent(bridge: DesktopBridge, status: AgentTurnStatus = { ok: true, running: false }) {
  const requests: QuickMessageTurnRequest[] = []
  const answers: ((answer: Answer) => void)[] = []
  const listeners: ((delta: QuickMessageAssistantDelta) => void)[] = []
  const agent = {
    requests,
    status,
    /** Ends the turn that was started first of those that run. */
    async answer(finalMessage: string, more: Answer = {}): Promise<void> {
      await vi.waitUntil(() => answers.length > 0)
      answers.shift()!({ ok: true, cwd: '/own/folder', finalMessage, ...more })
    },
    says: (conversationId: string, delta: string) => {
      for (const listener of listeners) listener({ conversationId, delta })
    },
    stops: [] as string[],
  }
  const group = {
    startQuickMessageTurn: (request: QuickMessageTurnRequest) =>
      new Promise((resolve) => {
        requests.push(request)
        answers.push(resolve)
      }),
    getQuickMessageTurnStatus: async () => agent.status,
    cancelQuickMessageTurn: async ({ conversationId }: { conversationId: string }) => {
      agent.stops.push(conversationId)
      return { ok: true, stopped: true }
    },
    onQuickMessageAssistantDelta(listener: (delta: QuickMessageAssistantDelta) => void) {
      listeners.push(listener)
      return () => listeners.splice(listeners.indexOf(listener), 1)
    },
    onQuickMessageProgress: () => () => {},
    onAgentTurnRuntimeEvent: () => () => {},
  }
  Object.assign(bridge, { agent: group })
  return agent
}

/** The chats as a page has them while somebody is signed in. */
export function openPage(session: AuthSession | null, balanceUsdCents = 100) {
  return createRoot((close) => {
    const [authSession, signIn] = createSignal(session)
    const [balance, setBalance] = createSignal(balanceUsdCents)
    const onInsufficientBalance = vi.fn()
    const refreshBalance = vi.fn()
    const current = createQuickMessages({
      authSession,
      agentTurnRuntime: createAgentTurnRuntimeController(),
      customModels: () => [],
      modelRegistry: () => AGENT_RUNTIME_REGISTRY,
      balanceUsdCents: balance,
      onInsufficientBalance,
      refreshBalance,
    })
    onTestFinished(close)
    return {
      signIn,
      close,
      setBalance,
      onInsufficientBalance,
      refreshBalance,
      get chats() {
        return current()!
      },
      bodies: () =>
        current()!
          .activeMessages()
          .map(({ body }) => body),
      titles: () =>
        current()!
          .conversations()
          .map(({ title }) => title),
    }
  })
}
