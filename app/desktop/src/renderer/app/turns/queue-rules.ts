import type { QueuedTaskRequest } from './records.ts'

/** Which waiting prompt goes out: the oldest, the latest of some in place of the others of them, or the one that the
 * user chose. */
export type QueueSelection = 'next' | { latestOf: readonly string[] } | { requestId: string }

interface TakenRequest<Request> {
  selected: Request
  remaining: readonly Request[]
  discarded: readonly Request[]
  originalIndex: number
}

export function takeTaskQueueRequest<Request extends { id: string }>(
  queue: readonly Request[],
  selection: QueueSelection,
): TakenRequest<Request> | undefined {
  const isChosen = selection !== 'next' && 'requestId' in selection
  const ids = isChosen ? [selection.requestId] : selection === 'next' ? [] : selection.latestOf
  const named = queue.filter(({ id }) => ids.includes(id))
  const selected = named.at(-1) ?? (isChosen ? undefined : queue[0])
  if (!selected) return
  const discarded = named.slice(0, -1)
  const kept = queue.filter((request) => !discarded.includes(request))
  const originalIndex = kept.indexOf(selected)
  return { selected, remaining: kept.toSpliced(originalIndex, 1), discarded, originalIndex }
}

/** Puts a request that could not be sent back to its place. */
export const restoreTaskQueueRequest = <Request>(
  queue: readonly Request[],
  { selected, originalIndex }: Pick<TakenRequest<Request>, 'selected' | 'originalIndex'>,
): readonly Request[] => queue.toSpliced(Math.min(originalIndex, queue.length), 0, selected)

/** What the composer shows of a waiting prompt. */
export interface QueuedRequestPreview {
  id: string
  summary: string
  attachmentCount: number
}

export const IMAGES_ONLY = 'Attached image(s).'
const SUMMARY_MAX_LENGTH = 120

export const queuedRequestPreview = ({
  id,
  visibleBody,
  attachments,
}: Pick<QueuedTaskRequest, 'id' | 'visibleBody' | 'attachments'>): QueuedRequestPreview => ({
  id,
  summary: truncateQueuedRequestSummary(visibleBody) || IMAGES_ONLY,
  attachmentCount: attachments.length,
})

function truncateQueuedRequestSummary(text: string): string {
  const line = text.replace(/\s+/g, ' ').trim()
  return line.length > SUMMARY_MAX_LENGTH ? `${line.slice(0, SUMMARY_MAX_LENGTH - 3).trimEnd()}...` : line
}

export const canSendTaskQueueRequestNow = (state: {
  working: boolean
  dispatching: boolean
  readOnly: boolean
  ready: boolean
  gitBusy: boolean
}): boolean => state.ready && !state.working && !state.dispatching && !state.readOnly && !state.gitBusy
