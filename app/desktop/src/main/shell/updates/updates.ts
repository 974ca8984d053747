import type { UpdateState } from '@quillmere/domain/shell-records'
import type { Handlers } from '../../../bridge/contract.ts'
import type { DesktopHost } from '../../../host/desktop-host.ts'
import { getApiRuntimeConfig } from '../api-config.ts'
import { appFolder, appInfo } from '../app-info.ts'
import { logMainEvent, safeLogSummary } from '../log.ts'
import { isNewer, isPrerelease, type Release } from './feed.ts'
import { downloadRelease, feedKey, fetchRelease, installRelease, restartCode } from './releases.ts'
import { markAsUsed, removeUnused } from './versions.ts'

const UPDATE_CHECK_INTERVAL_MS = 60_000
/** Delay before a restart, in which the page shows that the application is about to restart. */
const restartDelayMs = 250

/** Returns the handlers for updates. Keeps the update state, sends its changes to every window and checks for
 * updates once a minute. */
export function createUpdates(
  host: Pick<DesktopHost, 'broadcast' | 'quit'>,
  isAgentAtWork: () => boolean,
): Handlers<'updates'> {
  const { packaged } = appInfo()
  let state: UpdateState = { status: 'idle', ...currentRelease() }
  let offered: Release | undefined
  let checking = false

  const update = (patch: Partial<UpdateState>) => {
    state = withoutAbsent({ ...state, ...currentRelease(), ...patch })
    logMainEvent('info', 'updates', 'state_changed', safeLogSummary(state))
    host.broadcast('updates.onState', state)
  }
  const fail = (error: unknown) => {
    logMainEvent('warn', 'updates', 'failed', safeLogSummary({ error }))
    update({ status: 'error', error: reasonOf(error) })
  }
  const isBusy = () => ['downloading', 'downloaded', 'installing'].includes(state.status)

  const check = async (silent: boolean) => {
    if (!packaged) {
      if (!silent) update({ status: 'unsupported', error: 'Updates are available only in packaged builds.' })
      return
    }
    if (checking || isBusy()) return
    checking = true
    if (!silent) update({ status: 'checking', error: undefined, checkedAt: now() })
    try {
      const release = await fetchRelease()
      // If a download has started during this check, keep the release that is being downloaded.
      if (isBusy()) return
      offered = isUpdate(release) ? release : undefined
      update(
        offered ? { status: 'available', ...describe(offered) } : { status: 'not-available', ...noUpdate() },
      )
    } catch (error) {
      if (!silent) fail(error)
      else logMainEvent('warn', 'updates', 'periodic_check_failed', safeLogSummary({ error }))
    } finally {
      checking = false
    }
  }

  const downloadAndInstall = async () => {
    if (state.status === 'downloaded') return restart()
    if (state.status !== 'available') await check(false)
    const release = offered
    if (state.status !== 'available' || !release) return
    update({ status: 'downloading', progressPercent: 0, error: undefined })
    try {
      const archive = await downloadRelease(release, (percent) => {
        const progressPercent = Math.round(percent)
        if (progressPercent !== state.progressPercent) update({ status: 'downloading', progressPercent })
      })
      await installRelease(release, archive)
      update({ status: 'downloaded', ...describe(release) })
      // A restart would interrupt running agents. The next start runs the new version in any case.
      if (!isAgentAtWork()) restart()
    } catch (error) {
      fail(error)
    }
  }

  const restart = () => {
    update({ status: 'installing' })
    setTimeout(() => {
      process.exitCode = restartCode
      host.quit()
    }, restartDelayMs)
  }

  if (packaged) {
    markAsUsed()
    removeUnused().catch((error) => logMainEvent('warn', 'updates', 'clean_up_failed', { error }))
  }
  if (packaged && feedKey()) setInterval(() => check(true), UPDATE_CHECK_INTERVAL_MS).unref()

  return {
    getState: () => state,
    check: async () => {
      await check(false)
      return state
    },
    downloadAndInstall: async () => {
      await downloadAndInstall()
      return state
    },
  }
}

const now = () => new Date().toISOString()

const currentRelease = () => ({
  currentVersion: appInfo().version,
  environment: getApiRuntimeConfig().environment,
})

function isUpdate({ version }: Release): boolean {
  const isAccepted = getApiRuntimeConfig().environment === 'stage' || !isPrerelease(version)
  return isAccepted && isNewer(version, appInfo().version)
}

const describe = ({ version, name, notes }: Release): Partial<UpdateState> => ({
  checkedAt: now(),
  availableVersion: version,
  releaseName: name,
  releaseNotes: Array.isArray(notes) ? notes.filter(Boolean).join('\n\n') : notes,
  error: undefined,
})

const noUpdate = (): Partial<UpdateState> => ({
  checkedAt: now(),
  availableVersion: undefined,
  releaseName: undefined,
  releaseNotes: undefined,
  error: undefined,
})

function withoutAbsent(state: UpdateState): UpdateState {
  return Object.fromEntries(
    Object.entries(state).filter(([, value]) => value !== undefined),
  ) as unknown as UpdateState
}

const readOnly = /^(EACCES|EPERM|EROFS)$/
const reasons: [RegExp, string][] = [
  [readOnly, 'This installation belongs to another user, who has to install the update.'],
  [/^ENOSPC$/, 'The disk is full. The update needs more room.'],
  [/^(ECONNRESET|ERR_STREAM_PREMATURE_CLOSE)$/, 'The download was cut off. Try again.'],
]

/** Returns a message for the user about a failed update. Known errors are replaced by advice. */
function reasonOf(error: unknown): string {
  const { code = '', message } = error as NodeJS.ErrnoException
  // If the application was unpacked but never moved, macOS runs a read-only copy of it, which cannot be updated.
  if (readOnly.test(code) && appFolder().includes('/AppTranslocation/'))
    return 'Move Quillmere itself, without its folder, to Applications, and start it there.'
  return reasons.find(([pattern]) => pattern.test(code))?.[1] ?? message
}
