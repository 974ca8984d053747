// Turns that the real Claude Code starts on its own, as the user sees them.
import { join } from 'node:path'
import { afterAll, beforeAll, test } from 'vitest'
import { build } from '../../tools/build.ts'
import { openTask } from '../../tools/drive/open-task.ts'
import { type Driven, openApplication } from '../../tools/drive.ts'
import { installPackages } from '../../tools/prepare.mjs'
import { startModelService } from './model-service.ts'

let service: Awaited<ReturnType<typeof startModelService>>
let app: Driven

beforeAll(async () => {
  await installPackages(import.meta.dirname)
  service = await startModelService()
  await build()
  const env = { ...service.env, QUILLMERE_LOCAL_CLAUDE_BINARY: join(import.meta.dirname, 'claude') }
  app = await openApplication({ env })
})
afterAll(async () => {
  await app?.close()
  service.close()
})

async function chooseClaudeCode() {
  const { page } = app
  await page.getByRole('button', { name: 'Agent Client, Model Provider' }).click()
  const popover = page.getByRole('dialog', { name: 'Model selection' })
  for (const [column, choice] of [
    ['Agent Client', 'Claude Code'],
    ['Model Provider', 'Local'],
    ['Provider Model', 'CC Opus-4.8'],
  ])
    await popover
      .getByRole('region', { name: column!, exact: true })
      .getByRole('button')
      .filter({ hasText: choice! })
      .click()
  await popover.getByRole('button', { name: 'Apply' }).click()
}

test('a promised report comes as an answer of its own, with steps and Stop, and prompts wait for it', async () => {
  const { prompt, button, shows } = await openTask(app)
  await chooseClaudeCode()
  const tests = (report: string) =>
    `@tool Bash ${JSON.stringify({ command: 'sleep 2', run_in_background: true, description: `Tests\n${report}\n` })}`
  await prompt(
    `${tests('@run sleep 3; touch green\n@say All tests pass.')}\n@say I report when they are done.`,
  )
  await shows('I report when they are done.')
  await app.page.getByRole('status').filter({ hasText: 'Completed' }).waitFor()
  await app.page.getByText('Started command: sleep 3; touch green.').waitFor()
  await prompt('@say Then it is done.')
  await shows('Queued 1')
  await shows('All tests pass.')
  await shows('Then it is done.')

  await prompt(`${tests('@run sleep 60')}\n@say Once more.`)
  await app.page.getByText('Started command: sleep 60.').waitFor()
  await button('Stop').click()
  await app.page.getByText('Current request stopped.').waitFor()
  await button('Stop').waitFor({ state: 'detached' })
})
