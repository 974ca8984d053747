import type { RemoteCommandSyncRequest, RemoteCommandSyncResponse } from '@quillmere/domain/cloud-records'
import { callApi } from './records.ts'

/** Sends the results of remote commands (prompts sent from another device) to the cloud and takes new ones. Also
 * renews this desktop's lease: the cloud lets only one desktop at a time take remote commands. */
export async function syncRemoteCommands(
  token: string,
  request: RemoteCommandSyncRequest,
): Promise<RemoteCommandSyncResponse> {
  const answer = await callApi<RemoteCommandSyncResponse>(token, 'POST', '/remote-commands/sync', request)
  return { ...answer, claimed: answer?.claimed ?? [] }
}
