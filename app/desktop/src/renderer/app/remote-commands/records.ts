/** A prompt that the cloud hands to this desktop. */
export interface RemoteCommand {
  id: string
  claimToken: string
  clientCommandId: string
  taskId: string
  projectId: string
  workflowId: string
  prompt: string
}

/** Travels with the prompt, so that whoever ends it can report how it went. */
export interface RemoteCommandDispatch {
  remoteCommandId: string
  claimToken: string
  clientCommandId: string
}

export type RemoteCommandStatus = 'command_sent' | 'command_finished' | 'command_failed'

export interface RemoteCommandUpdate {
  remoteCommandId: string
  claimToken: string
  status: RemoteCommandStatus
  errorMessage?: string
}
