// If all settings are English, users see no Chinese text, neither on the screen nor in their repository.
import { execFileSync } from 'node:child_process'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { build } from '../tools/build.ts'
import { openTask } from '../tools/drive/open-task.ts'
import { type Driven, openApplication } from '../tools/drive.ts'

let app: Driven
beforeAll(async () => {
  await build()
  app = await openApplication()
})
afterAll(() => app?.close())

const chinese = /\p{Script=Han}+/gu

/** Returns all Chinese text of the page, including the text for screen readers. */
async function chineseOnScreen(): Promise<string[]> {
  const heard = await app.page
    .locator('*')
    .evaluateAll((elements) =>
      elements.flatMap((element) =>
        ['aria-label', 'aria-description', 'title', 'placeholder'].map(
          (name) => element.getAttribute(name) ?? '',
        ),
      ),
    )
  return [await app.page.locator('body').innerText(), ...heard].flatMap((text) => text.match(chinese) ?? [])
}

test('from the first project to the summary of the day, English is English', async () => {
  const { worktree, prompt, shows, button } = await openTask(app)
  const { page } = app
  const git = (...args: string[]) => execFileSync('git', args, { cwd: worktree, encoding: 'utf8' })
  await prompt('@run echo two > b.txt\n@say Done.')
  await shows('Done.')
  await page.getByRole('button', { name: 'Show Todo' }).click()
  await page.getByRole('button', { name: 'Filters' }).click()
  expect(await chineseOnScreen()).toEqual([])

  await button('Commit').click()
  await page.getByRole('status').filter({ hasText: 'Commit' }).getByText('Completed').waitFor()
  expect(git('show', '--format=%B', 'HEAD').match(chinese)).toBeNull()
  expect(git('grep', '-h', '', 'HEAD', '--', '.quillmere').match(chinese)).toBeNull()

  await button('Daily Summary').click()
  await button('Generate').click()
  await button('Confirm').click()
  await page.getByRole('heading', { name: 'Work summary' }).waitFor()
  expect(await chineseOnScreen()).toEqual([])
})
