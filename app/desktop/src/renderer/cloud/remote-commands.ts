import type { RemoteCommandSyncRequest, RemoteCommandSyncResponse } from '@quillmere/domain/cloud-records'
import { callApi } from './records.ts'

/** Renews this desktop's lease, reports the results of commands, and claims new ones. */
export async function syncRemoteCommands(
  token: string,
  request: RemoteCommandSyncRequest,
): Promise<RemoteCommandSyncResponse> {
  const answer = await callApi<RemoteCommandSyncResponse>(token, 'POST', '/remote-commands/sync', request)
  return { ...answer, claimed: answer?.claimed ?? [] }
}
