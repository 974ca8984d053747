import type { AgentTurnControlRequest, AgentTurnStatus } from '@quillmere/domain/agent-turn'
import { DEFAULT_AGENT_MODEL } from '@quillmere/domain/catalog'
import { bindingWorktreePath } from '@quillmere/domain/workspace-location'
import { followSignIn } from '../../cloud/account.ts'
import { getBridge } from '../../lib/bridge.ts'
import { logRendererEvent, messageOf } from '../../lib/log.ts'
import type { Page } from '../page.ts'

/** Names the signed-in user's turn in a task. Nothing without a user or a worktree. */
export function turnControlRequest(
  { session, workspaceBindings }: Pick<Page, 'session' | 'workspaceBindings'>,
  taskId: string,
): AgentTurnControlRequest | undefined {
  const signedIn = session.authSession()
  const binding = workspaceBindings.bindingForTask(taskId)
  if (!signedIn || !binding) return
  return {
    userId: signedIn.user.id,
    authToken: signedIn.session.token,
    taskId,
    worktreePath: bindingWorktreePath(binding),
    location: binding.location,
    model: binding.model || DEFAULT_AGENT_MODEL,
    selection: binding.selection,
  }
}

/** Asks the main process about the turn of a task. Nothing when it cannot tell, or when the user has left. */
export const createStatusQuestion = (page: Page) =>
  async function askTurnStatus(taskId: string, reason: string): Promise<AgentTurnStatus | undefined> {
    const request = turnControlRequest(page, taskId)
    const bridge = getBridge()?.agent
    if (!request || !bridge) return
    const warn = (event: string, details: Record<string, unknown>) =>
      logRendererEvent('warn', 'agent.renderer', event, { taskId, reason, ...details })
    const stillSignedIn = followSignIn()
    try {
      const status = await bridge.getCodexTurnStatus(request)
      if (!stillSignedIn()) return
      if (status.ok) return status
      warn('codex_turn_status_failed', { error: status.error })
    } catch (error) {
      warn('codex_turn_status_error', { message: messageOf(error) })
    }
  }
