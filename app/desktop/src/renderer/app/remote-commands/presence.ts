import type { RemoteCommandPresence, RemoteCommandPresenceResult } from '@quillmere/domain/cloud-records'
import { getBridge } from '../../lib/bridge.ts'
import { logRendererEvent } from '../../lib/log.ts'

const DEVICE_ID_STORAGE_KEY = 'quillmere.remoteCommand.deviceId'

/** Names this installation. Where nothing can be stored, every call names a new one. */
export function remoteCommandDeviceId(): string {
  const fresh = `desktop-${crypto.randomUUID()}`
  try {
    const stored = localStorage.getItem(DEVICE_ID_STORAGE_KEY)
    if (stored?.trim()) return stored
    localStorage.setItem(DEVICE_ID_STORAGE_KEY, fresh)
  } catch {
    // The cloud tells desktops apart by their sessions as well.
  }
  return fresh
}

/** The cloud may give the commands of a user to one desktop at a time: another one hears with each request that it has no
 * lease, or the desktops take it from each other. */
const KNOWN_MS = 60_000

/** This desktop's claim to run commands. The cloud grants a lease, which every request renews. `onRevoked` hears of the
 * end of one that had lasted. */
export function createPresence(onRevoked: () => void) {
  let owner = ''
  let desktopSessionId = ''
  let leaseToken = ''
  let revokedAt = Number.NEGATIVE_INFINITY

  const reset = () => {
    owner = desktopSessionId = leaseToken = ''
  }
  return {
    /** What a request of this sign-in says of the desktop. */
    forSync(token: string): RemoteCommandPresence {
      if (token !== owner) reset()
      owner = token
      desktopSessionId ||= `desktop-session-${crypto.randomUUID()}`
      const clientVersion = getBridge()?.version ?? ''
      return leaseToken
        ? { mode: 'heartbeat', desktopSessionId, leaseToken, clientVersion }
        : { mode: 'claim', desktopSessionId, clientVersion }
    },
    /** Answers whether this desktop may go on. An answer without a word on the presence changes nothing. */
    take(sent: RemoteCommandPresence, result: RemoteCommandPresenceResult | undefined): boolean {
      if (!result) return true
      if (result.status === 'active') {
        if (result.desktopSessionId === desktopSessionId && result.leaseToken) leaseToken = result.leaseToken
        return true
      }
      // A late answer must not end the lease that was granted after it.
      if (sent.leaseToken === leaseToken) leaseToken = ''
      const isNew = Date.now() - revokedAt > KNOWN_MS
      revokedAt = Date.now()
      if (!isNew) return false
      logRendererEvent('warn', 'remote.commands', 'desktop_presence_revoked', {
        deviceId: remoteCommandDeviceId(),
        desktopSessionId,
        cloudDesktopSessionId: result.desktopSessionId,
        reason: result.reason,
      })
      onRevoked()
      return false
    },
  }
}
