import { expect, test, vi } from 'vitest'
import { useCloud } from '../../lib/testing/signed-in.ts'
import { openWork, seedTasks } from '../turns/testing/open-work.ts'

const kit = useCloud()

test('a command runs in its task like a typed prompt, after those that came before', async () => {
  const ada = kit.person()
  const tasks = await seedTasks(ada, 'busy', 'bare')
  const [busy, bare] = tasks.map(({ id }) => id) as [string, string]
  const { page, turn, bodies } = await openWork(kit, ada, tasks)
  page.workspaceBindings.removeBinding(bare)
  page.tasks.setActiveId(bare)
  page.composer.setComposerDraft(busy, 'My own words')

  const commands = [
    [busy, 'first'],
    [busy, 'second'],
    [bare, 'third'],
  ] as const
  for (const [taskId, prompt] of commands) kit.cloud.sendCommand({ taskId, prompt })
  const states = () => kit.cloud.commands().map(({ status }) => status)
  const seen = (...expected: string[]) =>
    vi.waitFor(() => expect(states()).toEqual(expected), { timeout: 8000, interval: 20 })

  const first = await turn(1)
  expect(first.request).toMatchObject({
    prompt: 'first',
    projectRules: 'Be kind.',
    workflowRules: 'Be brief.',
  })
  await seen('command_sent', 'claimed', 'command_failed')
  expect(kit.cloud.commands()[2]!.errorMessage).toBe('Task workspace is not set up on this desktop.')
  first.end({ finalMessage: 'Done.' })
  const second = await turn(2)
  second.end({ ok: false, error: 'No network.' })
  await seen('command_finished', 'command_failed', 'command_failed')
  expect(bodies(busy)).toEqual(['user: first', 'assistant: Done.', 'user: second', 'system: No network.'])
  page.tasks.setActiveId(busy)
  expect(page.composer.composerText()).toBe('My own words')
})
