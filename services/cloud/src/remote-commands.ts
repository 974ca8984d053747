// Handles remote commands: prompts that a user sends from another device. Each waits until a desktop of the
// task's owner takes it.
import {
  type RemoteCommandPresenceResult,
  type RemoteCommandSyncResponse,
  remoteCommandStatuses,
} from '@quillmere/domain/cloud-records'
import { z } from 'zod'
import { findUser } from './accounts.ts'
import { type Call, HttpError, type Routes } from './call.ts'
import type { ServerQuirks } from './server-quirks.ts'
import { newId, type Store, type Tables } from './store.ts'

type Command = Tables['commands']

const LEASE_MS = 30_000

const sync = z.object({
  deviceId: z.string(),
  limit: z.number().default(0),
  updates: z
    .array(
      z.object({
        remoteCommandId: z.string(),
        claimToken: z.string(),
        status: z.enum(remoteCommandStatuses),
        errorMessage: z.string().nullish(),
      }),
    )
    .default([]),
  presence: z
    .object({
      mode: z.enum(['claim', 'heartbeat']),
      desktopSessionId: z.string().min(1),
      leaseToken: z.string().nullish(),
    })
    .nullish(),
})
type Presence = NonNullable<z.output<typeof sync>['presence']>
type Update = z.output<typeof sync>['updates'][number]

const next: Partial<Record<Command['status'], Command['status'][]>> = {
  claimed: ['command_sent', 'command_failed'],
  command_sent: ['command_finished', 'command_failed'],
}

export function createRemoteCommands(store: Store, now: () => number, quirks: Partial<ServerQuirks>) {
  /** Leases by user and desktop session. A desktop needs a lease to take remote commands. All leases are lost at a
   * restart, after which each desktop requests a new one. */
  const leases = new Map<string, { token: string; end: number }>()
  const leaseKey = (userId: string, desktopSessionId: string) => `${userId} ${desktopSessionId}`
  const isHeld = (userId: string, desktopSessionId: string) =>
    (leases.get(leaseKey(userId, desktopSessionId))?.end ?? 0) > now()

  const release = (command: Command) =>
    store.put('commands', { ...command, status: 'waiting', claimToken: '', desktopSessionId: '' })

  function renew(
    userId: string,
    { mode, desktopSessionId, leaseToken }: Presence,
  ): RemoteCommandPresenceResult {
    const key = leaseKey(userId, desktopSessionId)
    const lease = isHeld(userId, desktopSessionId) ? leases.get(key) : undefined
    if (mode === 'heartbeat' && (!lease || lease.token !== leaseToken))
      return { status: 'revoked', desktopSessionId, reason: 'The lease of this desktop has ended.' }
    const others = [...leases.keys()].filter((other) => other !== key && other.startsWith(`${userId} `))
    if (quirks.oneDesktop === 'first' && others.some((other) => leases.get(other)!.end > now()))
      return { status: 'revoked', desktopSessionId, reason: 'Another desktop has the lease.' }
    if (quirks.oneDesktop === 'last') for (const other of others) leases.delete(other)
    const token = lease?.token ?? newId()
    leases.set(key, { token, end: now() + LEASE_MS })
    return { status: 'active', desktopSessionId, leaseToken: token }
  }

  function report(userId: string, update: Update): void {
    const command = store.get('commands', update.remoteCommandId, userId)
    if (!command) throw new HttpError(404, 'Remote command not found.')
    if (!command.claimToken || command.claimToken !== update.claimToken)
      throw new HttpError(409, 'The remote command claim token is invalid.')
    // The client reports a status again if it did not get the response to the first report.
    if (command.status === update.status) return
    if (!next[command.status]?.includes(update.status))
      throw new HttpError(409, `Remote command cannot transition from ${command.status} to ${update.status}.`)
    const errorMessage = update.errorMessage ?? undefined
    store.put('commands', { ...command, status: update.status, errorMessage })
  }

  function answer(call: Call): RemoteCommandSyncResponse {
    const { limit, updates, presence } = call.read(sync)
    const userId = call.user.id
    const claimedBy = (matches: (desktopSessionId: string) => boolean) =>
      store
        .of('commands', userId)
        .filter((command) => command.status === 'claimed' && matches(command.desktopSessionId))
    for (const command of claimedBy((desktop) => !isHeld(userId, desktop))) release(command)

    const renewed = presence && renew(userId, presence)
    // A desktop without a valid lease gets no remote commands, and the statuses that it reports are not stored.
    if (renewed && renewed.status !== 'active') return { claimed: [], presence: renewed }

    const desktopSessionId = presence?.desktopSessionId ?? ''
    // If a desktop requests a new lease, it did not receive the response to an earlier request, nor the remote commands
    // in that response. Offer these commands again.
    if (presence?.mode === 'claim' && limit > 0)
      for (const command of claimedBy((desktop) => desktop === desktopSessionId)) release(command)
    for (const update of updates) report(userId, update)

    const claimed = store
      .of('commands', userId)
      .filter(({ status }) => status === 'waiting')
      .sort((left, right) => left.made - right.made)
      .slice(0, presence ? limit : 0)
      .map((command) => {
        const claimToken = newId()
        return store.put('commands', { ...command, status: 'claimed', claimToken, desktopSessionId })
      })
    call.onLost(() => {
      for (const { id, claimToken } of claimed) {
        const command = store.get('commands', id, userId)
        if (command?.status === 'claimed' && command.claimToken === claimToken) release(command)
      }
    })
    return {
      claimed: claimed.map(({ id, claimToken, clientCommandId, taskId, projectId, workflowId, prompt }) => ({
        id,
        claimToken,
        clientCommandId,
        taskId,
        projectId,
        workflowId,
        prompt,
      })),
      ...(renewed && { presence: renewed }),
    }
  }

  return {
    routes: { 'POST /remote-commands/sync': answer } satisfies Routes,
    send({ taskId, prompt }: { taskId: string; prompt: string }): string {
      for (const project of store.of('projects'))
        for (const workflow of store.of('workflows', project.id)) {
          const task = store.get('tasks', taskId, workflow.id)
          if (!task) continue
          const command = {
            id: newId(),
            parent: task.ownerUserId,
            clientCommandId: newId(),
            taskId,
            projectId: project.id,
            workflowId: workflow.id,
            prompt,
            status: 'waiting' as const,
            claimToken: '',
            desktopSessionId: '',
          }
          return store.change(() => store.put('commands', command)).id
        }
      throw new Error(`There is no task ${taskId}.`)
    },
    all: () =>
      store
        .of('users')
        .flatMap(({ id }) => store.of('commands', id))
        .sort((left, right) => left.made - right.made)
        .map(({ id, taskId, prompt, status, errorMessage }) => ({
          id,
          taskId,
          prompt,
          status,
          errorMessage,
        })),
    endPresence(email: string): void {
      const userId = findUser(store, email)?.id
      for (const key of leases.keys()) if (key.startsWith(`${userId} `)) leases.delete(key)
    },
  }
}
