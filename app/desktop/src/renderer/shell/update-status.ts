import type { UpdateState } from '@quillmere/domain/shell-records'
import { clampPercent } from '../ui/labels.ts'

/** Returns what the account menu shows about updates, and whether a click on its entry has an effect. */
export function updateStatus(state: UpdateState | undefined) {
  const status = state?.status ?? 'idle'
  const available = status === 'available' || status === 'downloaded'
  // Errors of a mere check are hidden, because most are caused by a missing network.
  const failure = (status === 'error' && state?.availableVersion && state.error) || ''
  return {
    available,
    /** Why the requested update could not be installed. */
    failure,
    downloading: status === 'downloading',
    busy: ['checking', 'downloading', 'installing'].includes(status),
    clickable: available || status === 'idle' || status === 'error',
    progress: `${clampPercent(state?.progressPercent)}%`,
    tooltip: tooltip(state),
  }
}

function tooltip(state: UpdateState | undefined): string {
  if (!state) return 'Current version is unknown.'
  const current = `Current version ${state.currentVersion}`
  const version = state.availableVersion ?? ''
  switch (state.status) {
    case 'available':
      return `New ${state.environment} version ${version} is available.`
    case 'downloaded':
      return `Version ${version} downloaded. Click to restart.`
    case 'downloading':
      return `Downloading ${version} ${clampPercent(state.progressPercent)}%`
    case 'checking':
      return 'Checking for updates...'
    case 'installing':
      return 'Installing update...'
    case 'error':
      return state.error || current
    default:
      return current
  }
}
