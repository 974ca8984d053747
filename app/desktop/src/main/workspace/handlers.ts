import type { Handlers } from '../../bridge/contract.ts'
import { operation } from './operation.ts'
import { testRemoteSsh } from './ssh.ts'

/** One row for each operation of the bridge's group workspace. */
export const workspaceHandlers: Handlers<'workspace'> = {
  testRemoteSsh: operation({
    event: 'remote_ssh_test',
    work: testRemoteSsh,
    requestDetails: ({ target }) => ({ target }),
    finishDetails: ({ ok, error }, { target }) => ({ target, ok, error }),
  }),
}
