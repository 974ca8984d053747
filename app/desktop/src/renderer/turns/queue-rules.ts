import type { QueuedTaskRequest } from './records.ts'

/** A queued prompt, as listed above the composer. */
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
