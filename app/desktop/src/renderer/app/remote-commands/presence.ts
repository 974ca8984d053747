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

/** This desktop's claim to run commands. The cloud grants a lease, which every request renews. */
export function createPresence() {
  let owner = ''
  let desktopSessionId = ''
  let leaseToken = ''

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
      logRendererEvent('warn', 'remote.commands', 'desktop_presence_revoked', {
        deviceId: remoteCommandDeviceId(),
        desktopSessionId,
        cloudDesktopSessionId: result.desktopSessionId,
        reason: result.reason,
      })
      // A late answer must not end the lease that was granted after it.
      if (sent.leaseToken === leaseToken) leaseToken = ''
      return false
    },
  }
}
