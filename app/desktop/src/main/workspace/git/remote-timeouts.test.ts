import { appendFileSync, readFileSync, writeFileSync } from 'node:fs'
import { type AddressInfo, createServer, type Socket } from 'node:net'
import type { WorkspaceLocation } from '@quillmere/domain/workspace-records'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { createWorkspaceExecutor } from '../executor.ts'
import type { CommandError } from '../process.ts'
import { formatSshError, isUnreachable } from '../ssh.ts'
import { hostTimeouts } from '../ssh-shells.ts'
import { createOrigin, emptyFolder, git } from '../testing/repositories.ts'
import { type SshHost, sshMissing, startSshHost } from '../testing/sshd.ts'
import { idleTimeoutSeconds } from './remote-timeouts.ts'
import { runGitInLocation } from './run.ts'

/** Connections to a server that accepts each one and never responds. */
const sockets = new Set<Socket>()
const server = createServer((socket) => {
  sockets.add(socket.on('error', () => {}).resume())
})
const config = process.env.GIT_CONFIG_GLOBAL!
const settings = readFileSync(config, 'utf8')
let address: string
let host: SshHost | undefined
beforeAll(async () => {
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  address = `127.0.0.1:${(server.address() as AddressInfo).port}`
  if (!sshMissing) host = await startSshHost()
})
afterEach(() => {
  Object.assign(idleTimeoutSeconds, { http: 300, ssh: 120 })
  hostTimeouts.first = 120
  writeFileSync(config, settings)
})
afterAll(() => {
  server.close()
  for (const socket of sockets) socket.destroy()
})

/** Runs Git commands that contact this server over HTTP and SSH, on this machine and on an SSH host. Returns their
 * errors. */
async function failures(): Promise<CommandError[]> {
  const places: WorkspaceLocation[] = [{ kind: 'local' }]
  if (host) places.push({ kind: 'ssh', target: host.target })
  const questions = places.flatMap((place) =>
    ['http', 'ssh'].map((scheme) =>
      runGitInLocation(place, ['ls-remote', '--', `${scheme}://${address}/app.git`], emptyFolder()),
    ),
  )
  const answers = await Promise.allSettled(questions)
  return answers.map((answer) => (answer as PromiseRejectedResult).reason)
}

test('Git gives up on a remote that has gone silent', async () => {
  Object.assign(idleTimeoutSeconds, { http: 1, ssh: 1 })
  // The timeout also applies if the user has set their own SSH command.
  appendFileSync(config, '[core]\n sshCommand = ssh -i /no/such/key\n')
  for (const { message } of await failures())
    expect(message).toMatch(
      /^(ssh \S+ )?git ls-remote .* failed with code 128: [\s\S]*(the last 1 seconds|timed out)/,
    )
})

test("the user's own limits hold", async () => {
  appendFileSync(config, '[http]\n lowSpeedLimit = 1\n lowSpeedTime = 2\n')
  appendFileSync(config, '[core]\n sshCommand = ssh -o ConnectTimeout=2\n')
  for (const { stderr } of await failures()) expect(stderr).toMatch(/the last 2 seconds|timed out/)
})

test("the user's own ssh gives up as well, and asks nothing where nobody would see it", async () => {
  appendFileSync(config, "[core]\n sshCommand = '/no such/ssh.exe' -4\n")
  // With `GIT_TRACE`, Git prints the commands that it runs, including the options for `ssh`.
  vi.stubEnv('GIT_TRACE', '1')
  const told = () =>
    runGitInLocation({ kind: 'local' }, ['ls-remote', 'ssh://host/app.git'], emptyFolder()).catch(
      (error: CommandError) => error.stderr,
    )
  const options = await told()
  expect(options).toContain(' -4 -oConnectTimeout=120 ')
  expect(`${options}`.includes('BatchMode=yes')).toBe(process.platform === 'win32')
  vi.stubEnv('SSH_ASKPASS', '/usr/bin/ssh-askpass')
  expect(await told()).not.toContain('BatchMode')
  vi.unstubAllEnvs()
})

test.skipIf(sshMissing)('a remote that answers over SSH is worked with as ever', async () => {
  const origin = createOrigin()
  const url = `ssh://${host!.target}${origin}`
  const { stdout } = await runGitInLocation(
    { kind: 'local' },
    ['ls-remote', '--', url, 'main'],
    emptyFolder(),
  )
  expect(stdout).toBe(`${git(origin, 'rev-parse', 'main')}\trefs/heads/main\n`)
})

test.skipIf(sshMissing)('a silent SSH host counts as one that cannot be reached', async () => {
  hostTimeouts.first = 1
  const there = createWorkspaceExecutor({ kind: 'ssh', target: `ssh://${address}` })
  const failure = await there.isThere('/').catch((error) => error)
  expect([isUnreachable(failure), formatSshError(failure)]).toEqual([
    true,
    'The SSH host does not answer. Check the network and the VPN, then try again.',
  ])
})
