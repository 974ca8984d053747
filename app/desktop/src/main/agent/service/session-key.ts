import { createHash } from 'node:crypto'
import type { WorkspaceLocation } from '@quillmere/domain/workspace-records'
import type { AgentSessionInput, SessionRuntime } from '../types.ts'

type SessionPlace = Pick<
  AgentSessionInput,
  'userId' | 'taskId' | 'cwd' | 'runtime' | 'location' | 'worktreePath'
>

/** Finds the live session of a task; a request with another model, folder or host has another key. */
export function sessionKey({ userId, taskId, cwd, runtime, location, worktreePath }: SessionPlace): string {
  const provider =
    runtime.provider === 'custom' ? `custom:${runtime.customConfigId ?? 'unknown'}` : runtime.provider
  return [
    userId,
    taskId,
    provider,
    runtime.selectionFingerprint,
    cwd,
    locationSignature(location, worktreePath ?? cwd),
  ].join(':')
}

export function locationSignature(location: WorkspaceLocation | undefined, worktreePath: string): string {
  return location?.kind === 'ssh' ? `ssh:${location.target}:${location.proxyPath}:${worktreePath}` : 'local'
}

/** Tells whether a credential has changed, without holding it. */
export const tokenSignature = (token: string | undefined): string =>
  token ? createHash('sha256').update(token).digest('hex').slice(0, 16) : ''

const settings = [
  'model',
  'provider',
  'selectionFingerprint',
  'thinkingLevel',
  'authTokenSignature',
  'quillmereTodoEnabled',
  'customConfigId',
  'customBaseUrl',
  'customWireApi',
  'localCodexBinary',
  'localCodexAppServerBinary',
  'localCodexHome',
  'localClaudeBinary',
] as const satisfies readonly (keyof SessionRuntime)[]

/** Whether a session made for one place and runtime can serve a request for another. */
export function servesSame(
  session: Omit<SessionPlace, 'userId' | 'taskId'>,
  request: Omit<SessionPlace, 'userId' | 'taskId'>,
): boolean {
  const tree = (place: typeof session) => place.worktreePath ?? place.cwd
  return (
    session.cwd === request.cwd &&
    tree(session) === tree(request) &&
    locationSignature(session.location, tree(session)) ===
      locationSignature(request.location, tree(request)) &&
    settings.every((name) => session.runtime[name] === request.runtime[name])
  )
}
