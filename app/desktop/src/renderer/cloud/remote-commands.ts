import type { RemoteCommandSyncRequest, RemoteCommandSyncResponse } from '@quillmere/domain/cloud-records'
import { callApi } from './records.ts'

/** Keeps this desktop present, reports how commands went, and claims new ones. */
export async function syncRemoteCommands(
  token: string,
  request: RemoteCommandSyncRequest,
): Promise<RemoteCommandSyncResponse> {
  const answer = await callApi<RemoteCommandSyncResponse>(token, 'POST', '/remote-commands/sync', request)
  return { ...answer, claimed: answer?.claimed ?? [] }
}
