import { type LocalDocument, openDocument } from '../../local/document.ts'
import { userLocalKey } from '../../local/json-cache.ts'
import type { QueuedTaskRequest } from './records.ts'

type Requests = readonly QueuedTaskRequest[]

/** A prompt that brings the page down must not do so for ever. */
const MOST_TRIES = 5

/** Requests that have left their queue, until their agent has them. They are on disk: otherwise a reload or a sudden
 * end would leave a prompt in its conversation that nobody works on, and a remote command that the cloud counts as
 * sent. */
export function createRequestsUnderway(userId: () => string) {
  const files = new Map<string, LocalDocument<Requests>>()

  function fileOfUser(): LocalDocument<Requests> {
    const user = userId()
    const key = userLocalKey(user, 'requests-underway.json')
    const file = files.get(user) ?? openDocument<Requests>({ key, parse: parseRequests, empty: [] })
    files.set(user, file)
    return file
  }
  const without = (requests: Requests, { id }: QueuedTaskRequest) =>
    requests.some((request) => request.id === id) ? requests.filter((request) => request.id !== id) : requests

  return {
    /** Settles when it is on disk. A disk that takes nothing does not keep a prompt from being sent. */
    async keep(request: QueuedTaskRequest): Promise<void> {
      const tries = (request.tries ?? 0) + 1
      if (tries > MOST_TRIES) return
      const file = fileOfUser()
      file.change((requests) => [...without(requests, request), { ...request, tries }])
      await file.save()
    },
    /** Also after its user has signed out. */
    forget(request: QueuedTaskRequest): void {
      for (const file of files.values()) file.change((requests) => without(requests, request))
    },
    /** Those that the page before this one has left behind. */
    async left(): Promise<Requests> {
      const file = fileOfUser()
      await file.load().catch(() => {})
      return file.value()
    },
  }
}

const parseRequests = (stored: unknown): Requests | undefined =>
  Array.isArray(stored) ? stored.filter(isRequest) : undefined

const isRequest = (value: Partial<QueuedTaskRequest> | null): boolean =>
  typeof value?.id === 'string' &&
  typeof value.task?.id === 'string' &&
  typeof value.visibleBody === 'string' &&
  typeof value.runtimePrompt === 'string' &&
  Array.isArray(value.attachments) &&
  typeof value.context === 'object'
