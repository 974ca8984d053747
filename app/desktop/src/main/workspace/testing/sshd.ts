import { afterAll } from 'vitest'
import { testFolder } from './repositories.ts'
import { type SshHost, type SshHostOptions, startSshServer } from './ssh-server.ts'

export { type SshHost, sshMissing } from './ssh-server.ts'

const hosts: SshHost[] = []
afterAll(() => {
  for (const host of hosts) host.end()
})

/** Starts a real SSH server on this machine, with the folder of the tests as home directory. The server is ended after
 * the tests. */
export async function startSshHost(options?: SshHostOptions): Promise<SshHost> {
  const host = await startSshServer(testFolder, options)
  hosts.push(host)
  return host
}
