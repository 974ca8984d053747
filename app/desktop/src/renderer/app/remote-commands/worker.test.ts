import type { AuthSession, RemoteCommand } from '@quillmere/domain/cloud-records'
import { expect, onTestFinished, test, vi } from 'vitest'
import { callApi } from '../../cloud/records.ts'
import { hurry, useCloud } from '../../lib/testing/signed-in.ts'
import { createSession } from '../session.ts'
import { createRemoteCommandWorker } from './worker.ts'

const kit = useCloud()
const slow = { timeout: 60_000, interval: 20 }

const dispatchOf = ({ id, claimToken, clientCommandId }: RemoteCommand) => ({
  remoteCommandId: id,
  claimToken,
  clientCommandId,
})

/** Creates a user with a task, and a desktop that takes the task's remote commands from the cloud. The remote commands
 * reach the queue of the task when `queued` resolves. */
async function desktop(queued?: Promise<void>) {
  const ada = kit.person()
  const post = <Answer>(path: string, body: object) =>
    callApi<Answer>(ada.session.token, 'POST', path, body) as Promise<Answer>
  const { project } = await post<{ project: { id: string } }>('/projects', { name: 'P', repositoryUrl: 'u' })
  const workflows = `/projects/${project.id}/workflows`
  const { workflow } = await post<{ workflow: { id: string } }>(workflows, { name: 'W' })
  const { task } = await post<{ task: { id: string } }>(`${workflows}/${workflow.id}/tasks`, { title: 'T' })
  const claimed: RemoteCommand[] = []
  const onClaimed = (command: RemoteCommand) => {
    claimed.push(command)
    return queued
  }
  const worker = kit.open(ada, () => createRemoteCommandWorker({ session: createSession(ada), onClaimed }))
  const send = (prompt: string) => kit.cloud.sendCommand({ taskId: task.id, prompt })
  const stateOf = (id: string) => kit.cloud.commands().find((command) => command.id === id)
  const claim = async (count = 1) => {
    await vi.waitUntil(() => claimed.length >= count, slow)
    return claimed.slice(-count)
  }
  return { ada, worker, send, stateOf, claimed, claim }
}
const syncs = (ada: AuthSession) =>
  kit.cloud
    .requests('POST /remote-commands/sync')
    .filter(({ userId }) => userId === ada.user.id)
    .map(({ body }) => body as { limit: number; presence: { mode: string }; updates: object[] })

test('a command is claimed, confirmed and reported, and every request renews the lease', async () => {
  const { ada, worker, send, stateOf, claim } = await desktop()
  const id = send('do it')
  const [command] = await claim()
  expect(command!.prompt).toBe('do it')
  const remote = dispatchOf(command!)
  kit.cloud.cut('POST /remote-commands/sync')
  expect(await worker.confirmRemoteCommandSent(remote)).toBe('retry')
  expect(await worker.confirmRemoteCommandSent({ ...remote, start: 'asked' })).toBe('accepted')
  // The same failure is reported only once, and a report that the cloud rejects does not stop the ones after it.
  worker.queueRemoteCommandReport({ ...remote, remoteCommandId: 'gone' }, 'command_failed')
  for (let times = 0; times < 2; times++)
    worker.queueRemoteCommandReport(remote, 'command_failed', 'x'.repeat(1500))
  await vi.waitUntil(() => stateOf(id)?.status === 'command_failed', slow)
  expect(stateOf(id)?.errorMessage).toHaveLength(1000)
  const sent = syncs(ada)
  expect(sent.flatMap(({ updates }) => updates)).toHaveLength(4)
  expect(sent.map(({ presence }) => presence.mode)).toEqual([
    'claim',
    ...sent.slice(1).map(() => 'heartbeat'),
  ])
  expect(sent[0]!.limit).toBe(10)
})

test('a desktop whose lease has ended runs nothing of it and claims the command anew', async () => {
  const { ada, worker, send, stateOf, claim } = await desktop()
  const id = send('once')
  const [command] = await claim()
  kit.cloud.endPresence(ada.user.email)
  expect(await worker.confirmRemoteCommandSent(dispatchOf(command!))).toBe('retry')
  const [, again] = await claim(2)
  expect(again!.id).toBe(id)
  expect(await worker.confirmRemoteCommandSent({ ...dispatchOf(command!), start: 'asked' })).toBe('cancelled')
  expect(await worker.confirmRemoteCommandSent(dispatchOf(again!))).toBe('accepted')
  expect(stateOf(id)?.status).toBe('command_sent')
})

test('a desktop that gets no commands asks as rarely as the one that does, and writes that down once', async () => {
  hurry()
  onTestFinished(() => void vi.unstubAllGlobals())
  kit.cloud.quirks.oneDesktop = 'first'
  const { ada, claim, send } = await desktop()
  send('mine')
  await claim()
  kit.open(ada, () => createRemoteCommandWorker({ session: createSession(ada), onClaimed: () => {} }))
  const asked = (mode: string) => syncs(ada).filter(({ presence }) => presence.mode === mode).length
  await vi.waitUntil(() => asked('heartbeat') >= 8, slow)
  kit.cloud.quirks.oneDesktop = false
  // The number includes the request with which the first desktop got its lease, and one that the second desktop sends
  // at once. (The cloud lets one desktop at a time take remote commands.)
  expect(asked('claim')).toBeLessThanOrEqual(8 + 3)
  expect(kit.main.log.filter(({ event }) => event === 'desktop_presence_revoked')).toHaveLength(1)
})

test('what was claimed for somebody who has left reaches nobody', async () => {
  const { worker, send, claimed } = await desktop()
  const answer = kit.cloud.hold('POST /remote-commands/sync')
  send('late')
  await answer.arrived
  worker.close()
  answer.release()
  await new Promise((done) => setTimeout(done, 100))
  expect(claimed).toEqual([])
})

test('a command that was taken after a failure is still held after a restart', async () => {
  const { ada, worker, send, stateOf, claim } = await desktop(new Promise(() => {}))
  const id = send('fails')
  const [command] = await claim()
  send('next')
  const { taskId } = command!
  worker.queueRemoteCommandReport({ ...dispatchOf(command!), taskId }, 'command_failed')
  await claim(2)
  expect(stateOf(id)?.status).toBe('command_failed')
  await vi.waitUntil(() => [...kit.main.files.values()].some((file) => file.includes('"next"')), slow)
  worker.close()
  const resumed: [string, boolean][] = []
  const onClaimed = ({ prompt }: RemoteCommand, isBehindFailure: () => boolean) =>
    void resumed.push([prompt, isBehindFailure()])
  kit.open(ada, () => createRemoteCommandWorker({ session: createSession(ada), onClaimed }))
  await vi.waitUntil(() => resumed.length === 2, slow)
  expect(resumed).toEqual([
    ['fails', false],
    ['next', true],
  ])
})
