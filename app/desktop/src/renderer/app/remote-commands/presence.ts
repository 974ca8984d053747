import type { RemoteCommandPresence, RemoteCommandPresenceResult } from '@quillmere/domain/cloud-records'
import { getBridge } from '../../lib/bridge.ts'
import { logRendererEvent } from '../../lib/log.ts'

const DEVICE_ID_STORAGE_KEY = 'quillmere.remoteCommand.deviceId'

/** Returns the id of this installation. If the id cannot be stored, every call returns a new one. */
export function remoteCommandDeviceId(): string {
  const fresh = `desktop-${crypto.randomUUID()}`
  try {
    const stored = localStorage.getItem(DEVICE_ID_STORAGE_KEY)
    if (stored?.trim()) return stored
    localStorage.setItem(DEVICE_ID_STORAGE_KEY, fresh)
  } catch {
    // Ignored: the cloud also distinguishes desktops by their session ids.
  }
  return fresh
}

/** Minimum time between two reactions to a revoked lease. The cloud may allow only one desktop per user. Then every
 * request of the others is revoked, or the desktops keep taking the lease from each other. */
const KNOWN_MS = 60_000

/** This desktop's lease to run remote commands. The cloud grants the lease, and every request renews it. `onRevoked` is
 * called when the lease is revoked, at most once per `KNOWN_MS`. */
export function createPresence(onRevoked: () => void) {
  let owner = ''
  let desktopSessionId = ''
  let leaseToken = ''
  let revokedAt = Number.NEGATIVE_INFINITY

  const reset = () => {
    owner = desktopSessionId = leaseToken = ''
  }
  return {
    /** Returns the presence to send with a request of this sign-in. */
    forSync(token: string): RemoteCommandPresence {
      if (token !== owner) reset()
      owner = token
      desktopSessionId ||= `desktop-session-${crypto.randomUUID()}`
      const clientVersion = getBridge()?.version ?? ''
      return leaseToken
        ? { mode: 'heartbeat', desktopSessionId, leaseToken, clientVersion }
        : { mode: 'claim', desktopSessionId, clientVersion }
    },
    /** Applies the cloud's response. Returns true if this desktop may continue. A response without presence changes
     * nothing. */
    take(sent: RemoteCommandPresence, result: RemoteCommandPresenceResult | undefined): boolean {
      if (!result) return true
      if (result.status === 'active') {
        if (result.desktopSessionId === desktopSessionId && result.leaseToken) leaseToken = result.leaseToken
        return true
      }
      // A late response must not end a lease that was granted after it.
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
