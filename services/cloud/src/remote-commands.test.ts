import { expect, test } from 'vitest'
import { openCloud, type Person, taskList } from './testing/people.ts'

/** Returns a function that reports and takes remote commands as a desktop does: it sends the latest lease token that it
 * has received. */
function desktop(call: Person, desktopSessionId: string) {
  let leaseToken: string | undefined
  return async (limit = 10, updates: object[] = []) => {
    const presence = {
      mode: leaseToken ? 'heartbeat' : 'claim',
      desktopSessionId,
      leaseToken,
      clientVersion: '1',
    }
    const answer = await call('POST /remote-commands/sync', { deviceId: 'd', limit, updates, presence })
    leaseToken = answer.body.presence?.status === 'active' ? answer.body.presence.leaseToken : undefined
    return { ...answer.body, status: answer.status }
  }
}

async function twoDesktops() {
  const cloud = await openCloud()
  const ann = cloud.person('ann')
  const tasks = await taskList(ann)
  const taskId = (await ann(`POST ${tasks}`, { title: 'T' })).body.task.id
  const send = (prompt: string) => cloud.sendCommand({ taskId, prompt })
  const states = () => cloud.commands().map(({ status }) => status)
  return { cloud, send, states, one: desktop(ann, 'one'), two: desktop(ann, 'two') }
}
const sent = ({ id, claimToken }: { id: string; claimToken: string }, status = 'command_sent') => [
  { remoteCommandId: id, claimToken, status },
]

test('of two desktops one runs a command, and reports in the order that is allowed', async () => {
  const { send, states, one, two } = await twoDesktops()
  send('first')
  send('second')
  const [{ claimed }, other] = await Promise.all([one(1), two()])
  expect([claimed, other.claimed].map(([command]) => command.prompt).sort()).toEqual(['first', 'second'])
  const [command] = claimed
  expect((await one(0, sent(command, 'command_finished'))).error.message).toContain(
    'Remote command cannot transition',
  )
  expect((await two(0, sent({ ...command, claimToken: 'x' }))).error.message).toContain(
    'claim token is invalid',
  )
  expect((await two(0, sent({ ...command, id: 'x' }))).error.message).toContain('Remote command not found')
  // Send each status twice: a client repeats a report if it did not get the response.
  for (const status of ['command_sent', 'command_sent', 'command_finished', 'command_finished'])
    expect((await one(0, sent(command, status))).status).toBe(200)
  expect(states().sort()).toEqual(['claimed', 'command_finished'])
})

test('a command whose claim was never answered, or whose lease ended, waits again and runs once', async () => {
  const { cloud, send, states, one, two } = await twoDesktops()
  await one()
  send('do it')
  cloud.cut('POST /remote-commands/sync')
  await expect(one()).rejects.toThrow()
  await expect.poll(states).toEqual(['waiting'])

  const [lost] = (await one()).claimed
  cloud.wait(31_000)
  const [taken] = (await two()).claimed
  expect(taken.id).toBe(lost.id)
  // The first desktop is back. It first learns that its lease has ended, and then that the remote command belongs to
  // another desktop.
  const revoked = await one(0, sent(lost))
  expect([revoked.presence.status, states()]).toEqual(['revoked', ['claimed']])
  expect((await one(0, sent(lost))).error.message).toContain('claim token is invalid')
  expect((await two(0, sent(taken))).status).toBe(200)

  cloud.wait(31_000)
  expect((await one()).claimed).toEqual([])
  expect(states()).toEqual(['command_sent'])
  cloud.endPresence('ann@example.com')
  expect((await one()).presence.status).toBe('revoked')
})
