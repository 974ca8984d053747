import { type LocalDocument, openDocument } from '../../local/document.ts'
import { userLocalKey } from '../../local/json-cache.ts'
import type { Session } from '../session.ts'
import type { RemoteCommandDispatch } from './worker.ts'

type Accepted = readonly RemoteCommandDispatch[]

/** Commands that the cloud counts on this desktop to run, from before it does until an agent has them. They are on
 * disk: after a reload or a sudden end nobody else would run them. */
export function createAcceptedCommands({ userId }: Session) {
  const files = new Map<string, LocalDocument<Accepted>>()

  function fileOfUser(): LocalDocument<Accepted> {
    const user = userId()
    const file =
      files.get(user) ??
      openDocument({ key: userLocalKey(user, 'remote-commands.json'), parse: parseAccepted, empty: [] })
    files.set(user, file)
    return file
  }
  const without =
    ({ remoteCommandId }: RemoteCommandDispatch) =>
    (accepted: Accepted) =>
      accepted.filter((command) => command.remoteCommandId !== remoteCommandId)

  return {
    /** Settles when it is on disk. One that takes nothing does not keep the command from running. */
    async keep(command: RemoteCommandDispatch): Promise<void> {
      const file = fileOfUser()
      file.change((accepted) => [...without(command)(accepted), command])
      await file.save()
    },
    forget(command: RemoteCommandDispatch): void {
      if (userId()) fileOfUser().change(without(command))
    },
    /** Those that an earlier page has left behind. */
    async left(): Promise<Accepted> {
      const file = fileOfUser()
      await file.load().catch(() => {})
      return file.value()
    },
  }
}

const fields = [
  'remoteCommandId',
  'claimToken',
  'clientCommandId',
  'taskId',
  'projectId',
  'workflowId',
  'prompt',
]

const parseAccepted = (stored: unknown): Accepted | undefined =>
  Array.isArray(stored)
    ? stored.filter((command) => fields.every((field) => typeof command?.[field] === 'string'))
    : undefined
