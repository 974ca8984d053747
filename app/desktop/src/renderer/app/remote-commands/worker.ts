import type {
  RemoteCommand,
  RemoteCommandSyncResponse,
  RemoteCommandUpdate,
} from '@quillmere/domain/cloud-records'
import { createEffect, on, onCleanup } from 'solid-js'
import { syncRemoteCommands } from '../../cloud/remote-commands.ts'
import { logRendererEvent, messageOf } from '../../lib/log.ts'
import type { Session } from '../session.ts'
import { createPresence, remoteCommandDeviceId } from './presence.ts'

const SYNC_START_DELAY_MS = 1200
export const REMOTE_COMMAND_SYNC_INTERVAL_MS = 5000
const SYNC_CLAIM_LIMIT = 10
const REPORT_FLUSH_LIMIT = 20
const REPORT_NUDGE_MS = 250
const REVOKED_NUDGE_MS = 1000
const ERROR_MESSAGE_LIMIT = 1000
/** What the cloud says when a command is no longer this desktop's to report on. */
const STALE_REPORT = /remote command cannot transition|claim token is invalid|remote command not found/i

/** Travels with the prompt of a remote command, so that whoever ends it can report how it went. */
export interface RemoteCommandDispatch {
  remoteCommandId: string
  claimToken: string
  clientCommandId: string
}

interface Options {
  session: Session
  onClaimed: (command: RemoteCommand) => void
}

/** Prompts may wait in the cloud for a desktop. While somebody is signed in, this one asks for them every few
 * seconds and tells the cloud how they went. */
export function createRemoteCommandWorker({ session, onClaimed }: Options) {
  const presence = createPresence()
  /** By command, in the order in which they began to wait. */
  const reports = new Map<string, RemoteCommandUpdate[]>()
  let syncing = false
  let nudge: ReturnType<typeof setTimeout> | undefined

  const log = (level: 'info' | 'warn', event: string, details: Record<string, unknown>) =>
    logRendererEvent(level, 'remote.commands', event, details)

  /** Nothing when this desktop may not go on: its lease has ended, or its user has left. */
  async function send(
    limit: number,
    updates: RemoteCommandUpdate[] = [],
  ): Promise<RemoteCommandSyncResponse | undefined> {
    const token = session.token()
    if (!token) return
    const sent = presence.forSync(token)
    const request = { deviceId: remoteCommandDeviceId(), limit, updates, presence: sent }
    const answer = await syncRemoteCommands(token, request)
    if (session.token() !== token) return
    if (presence.take(sent, answer.presence)) return answer
    scheduleRemoteCommandSyncNudge(REVOKED_NUDGE_MS)
  }

  async function syncRemoteCommandWorker(): Promise<void> {
    if (syncing) return
    syncing = true
    try {
      if (!(await flushReports())) return
      const claimed = (await send(SYNC_CLAIM_LIMIT))?.claimed ?? []
      if (claimed.length) log('info', 'commands_claimed', { count: claimed.length })
      for (const command of claimed) onClaimed(command)
    } catch (error) {
      log('warn', 'sync_failed', { message: messageOf(error) })
    } finally {
      syncing = false
    }
  }

  /** False ends the sync: what could not be reported comes first in the next one. */
  async function flushReports(): Promise<boolean> {
    for (let count = 0; count < REPORT_FLUSH_LIMIT; count++) {
      const [next] = reports.values()
      if (!next) return true
      if (!(await sendReport(next[0]!))) return false
    }
    return true
  }

  async function sendReport(update: RemoteCommandUpdate): Promise<boolean> {
    const { remoteCommandId, status } = update
    try {
      if (!(await send(0, [update]))) return false
      log('info', 'status_reported', { remoteCommandId, status })
    } catch (error) {
      const message = messageOf(error)
      const stale = STALE_REPORT.test(message)
      const event = stale ? 'stale_status_report_dropped' : 'status_report_failed'
      log('warn', event, { remoteCommandId, status, message })
      if (!stale) return false
    }
    forget(update)
    return true
  }

  function forget(update: RemoteCommandUpdate): void {
    const rest = reports.get(update.remoteCommandId)?.filter((waiting) => waiting !== update)
    if (rest?.length) reports.set(update.remoteCommandId, rest)
    else reports.delete(update.remoteCommandId)
  }

  /** Without a remote command there is nobody to report to. */
  function queueRemoteCommandReport(
    remoteCommand: RemoteCommandDispatch | undefined,
    status: RemoteCommandUpdate['status'],
    errorMessage?: string,
  ): void {
    if (!remoteCommand?.remoteCommandId || !remoteCommand.claimToken) return
    const update = buildRemoteCommandSyncUpdate(remoteCommand, status, errorMessage)
    const waiting = reports.get(update.remoteCommandId) ?? []
    const last = waiting.at(-1)
    if (last?.status !== update.status || last.errorMessage !== update.errorMessage)
      reports.set(update.remoteCommandId, [...waiting, update])
    scheduleRemoteCommandSyncNudge()
  }

  /** Asks before a prompt starts: a command that the cloud has taken back must not run here as well. */
  async function confirmRemoteCommandSent(
    remoteCommand: RemoteCommandDispatch,
  ): Promise<'accepted' | 'cancelled' | 'retry'> {
    const { remoteCommandId } = remoteCommand
    try {
      if (!(await send(0, [buildRemoteCommandSyncUpdate(remoteCommand, 'command_sent')]))) return 'cancelled'
      log('info', 'command_sent_confirmed', { remoteCommandId })
      return 'accepted'
    } catch (error) {
      const message = messageOf(error)
      if (STALE_REPORT.test(message)) {
        log('info', 'command_sent_cancelled_before_dispatch', { remoteCommandId, message })
        return 'cancelled'
      }
      log('warn', 'command_sent_confirm_failed', { remoteCommandId, message })
      return 'retry'
    }
  }

  function scheduleRemoteCommandSyncNudge(delayMs = REPORT_NUDGE_MS): void {
    clearTimeout(nudge)
    if (session.token()) nudge = setTimeout(syncRemoteCommandWorker, delayMs)
  }

  createEffect(
    on(session.authSession, (signedIn) => {
      if (!signedIn) {
        clearTimeout(nudge)
        reports.clear()
        presence.reset()
        return
      }
      const start = setTimeout(syncRemoteCommandWorker, SYNC_START_DELAY_MS)
      const interval = setInterval(syncRemoteCommandWorker, REMOTE_COMMAND_SYNC_INTERVAL_MS)
      onCleanup(() => {
        clearTimeout(start)
        clearInterval(interval)
      })
    }),
  )
  onCleanup(() => clearTimeout(nudge))

  return { queueRemoteCommandReport, confirmRemoteCommandSent }
}

export type RemoteCommandWorker = ReturnType<typeof createRemoteCommandWorker>

function buildRemoteCommandSyncUpdate(
  { remoteCommandId, claimToken }: RemoteCommandDispatch,
  status: RemoteCommandUpdate['status'],
  errorMessage?: string,
): RemoteCommandUpdate {
  const update = { remoteCommandId, claimToken, status }
  if (status !== 'command_failed') return update
  return { ...update, errorMessage: (errorMessage || 'Remote command failed').slice(0, ERROR_MESSAGE_LIMIT) }
}
