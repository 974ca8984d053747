import type { QueuedTaskRequest } from './records.ts'

/** Which waiting prompt goes out: the oldest, the newest in place of all others, or the one that the user chose. */
export type QueueSelection = 'next' | 'latest' | { requestId: string }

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
  const isLatest = selection === 'latest'
  const originalIndex =
    typeof selection === 'object'
      ? queue.findIndex(({ id }) => id === selection.requestId)
      : isLatest
        ? queue.length - 1
        : 0
  const selected = queue[originalIndex]
  if (!selected) return
  const others = queue.toSpliced(originalIndex, 1)
  return { selected, remaining: isLatest ? [] : others, discarded: isLatest ? others : [], originalIndex }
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
