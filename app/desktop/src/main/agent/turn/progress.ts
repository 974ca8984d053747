/** Converts notifications into short progress messages for the user. */
import { agentSteps } from '@quillmere/domain/agent-steps'
import { cutText } from '@quillmere/domain/text'
import { redactSecret } from '../../shell/redaction.ts'
import { summarizeUnknown } from '../service/log.ts'
import { isCollabAgentToolCall, itemMethodsUnderOtherNames } from './codex-notification.ts'
import { asArray, asRecord, asString, firstString } from './fields.ts'

interface CodexNotification {
  method?: string
  params?: unknown
}

const commandOutputDeltas = ['commandExecution/output/delta', 'item/commandExecution/outputDelta']
const reasoningDeltas = ['reasoning/text/delta', 'reasoning/summary/text/delta']
export const isCommandOutputDeltaMethod = (method = ''): boolean => commandOutputDeltas.includes(method)
export const isReasoningDeltaMethod = (method = ''): boolean => reasoningDeltas.includes(method)

/** Returns the progress message for a notification, or an empty string if there is nothing to report. */
export function summarizeNotification({ method, params }: CodexNotification): string {
  switch (method) {
    case 'turn/started':
      return 'Codex is working on this request.'
    case 'turn/plan/updated':
      return 'Codex updated the plan.'
    case 'turn/diff/updated':
      return 'Codex updated the working diff.'
    case 'item/started':
      return `Started ${describeThreadItem(params)}.`
    case 'item/completed': {
      const { status, command } = asRecord(asRecord(params).item)
      if (status === 'inBackground') return `${withDetail('Started in the background', asString(command))}.`
      return `${status === 'failed' ? 'Failed' : status === 'stopped' ? 'Stopped' : 'Completed'} ${describeThreadItem(params)}.`
    }
    case 'turn/failed':
      return `turn failed: ${summarizeUnknown(params)}`
    case 'reasoning/summary/part/added':
      return 'Codex is reasoning through the task.'
    case 'fileChange/patch/updated':
      return 'Codex prepared file changes.'
    case 'plan/delta':
      return 'Codex is updating its plan.'
    default:
      return ''
  }
}

/** Returns what the agent is doing if the notification contains a piece of streamed text, or else an empty string. */
export function summarizeActivityNotification({ method }: CodexNotification): string {
  if (method === 'item/agentMessage/delta') return 'Receiving assistant response...'
  if (isCommandOutputDeltaMethod(method)) return 'Reading command output...'
  return isReasoningDeltaMethod(method) ? 'Reasoning through the task...' : ''
}

function describeThreadItem(params: unknown): string {
  const item = asRecord(asRecord(params).item)
  if (isCollabAgentToolCall(item)) return describeCollaboration(item)
  const step = agentSteps.get(item.type)
  if (!step) return asString(item.type) ?? 'item'
  return withDetail(step.words, firstString(item.command, changedPaths(item), item.tool, item.query))
}

/** Maximum length of the shell command, path or query in a progress message. A command can contain whole files, and
 * every state that is sent to the page repeats the latest messages. */
const maxDetailLength = 200

function withDetail(name: string, detail: string | undefined): string {
  if (!detail) return name
  // Redact before cutting, because half a secret would no longer be recognised.
  const shown = redactSecret(detail)
  return `${name}: ${shown.length > maxDetailLength ? `${cutText(shown, maxDetailLength)}…` : shown}`
}

const changedPaths = (item: Record<string, unknown>): string =>
  asArray(item.changes)
    .map((change) => firstString(asRecord(change).path, asRecord(change).filePath))
    .filter(Boolean)
    .slice(0, 3)
    .join(', ')

function describeCollaboration(item: Record<string, unknown>): string {
  const tool = asString(item.tool)
  const receivers = new Set(asArray(item.receiverThreadIds).filter((id) => typeof id === 'string')).size
  const count = receivers || (tool === 'spawnAgent' ? Object.keys(asRecord(item.agentsStates)).length : 0)
  const label = count > 0 ? ` (${count})` : ''
  switch (tool) {
    case undefined:
      return 'collaboration tool'
    case 'spawnAgent':
      return `collaborator spawn${label}`
    case 'wait':
      return `collaborator wait${label}`
    case 'closeAgent':
      return `collaborator stop${label}`
    default:
      return `collaboration tool: ${tool}${label}`
  }
}

/** True if this notification about the main agent's thread shows that the turn is still running. */
export function isCodexRootTurnActivityNotification({ method = '', params }: CodexNotification): boolean {
  if (method === 'thread/status/changed') return asRecord(asRecord(params).status).type === 'active'
  return (
    method.startsWith('item/') ||
    itemMethodsUnderOtherNames.includes(method) ||
    ['turn/started', 'turn/diff/updated', 'turn/plan/updated', 'context/compacted'].includes(method)
  )
}

/** Returns the ID of the agent's message to which a piece of text belongs. Codex versions put the ID into different
 * fields. */
export function readAgentMessageId(source: unknown): string | undefined {
  const params = asRecord(source)
  const item = asRecord(params.item)
  const candidates = [
    item.id,
    item.itemId,
    item.item_id,
    asRecord(params.message).id,
    params.messageId,
    params.message_id,
    params.itemId,
    params.item_id,
  ]
  return candidates.find((id) => typeof id === 'string')
}
