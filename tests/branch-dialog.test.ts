// Choosing the branch to which a task is pushed, in the real application: the dialog with the keyboard alone, and a
// project whose repository has moved.
import { execFileSync } from 'node:child_process'
import { cpSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { build } from '../tools/build.ts'
import { openTask } from '../tools/drive/open-task.ts'
import { type Driven, openApplication } from '../tools/drive.ts'

/**
 * One application, one task and its repository serve all the tests, which drive the branch dialog
 * through the page and check the outcome with git directly. Each test starts from what the
 * previous one left: the first two leave the dialog without pushing, the third moves the project
 * to a copied repository and pushes there, and the last provokes a conflict in whatever repository
 * is then origin. Reordering them would change the branches and targets they expect.
 */
let app: Driven
let task: Awaited<ReturnType<typeof openTask>>
beforeAll(async () => {
  await build()
  app = await openApplication()
  task = await openTask(app)
  await task.button('Commit').click()
  await app.page.getByText('Completed').waitFor()
  // The commit has to be complete first, because HEAD~1 means the state before it. The three
  // branches thus lie one commit behind the task. HEAD~1 is no branch name, so git needs the full
  // refs/heads/ path to create them.
  for (const name of ['alpha', 'beta', 'gamma']) git('push', '-q', 'origin', `HEAD~1:refs/heads/${name}`)
})
afterAll(() => app?.close())

/**
 * With HOME set to the application's home, a --global setting made here lands in the configuration
 * there instead of the developer's own. A failing git command throws and so fails the test. The
 * output keeps its final newline, so callers trim it where they need a bare hash or path.
 */
const git = (...args: string[]) =>
  execFileSync('git', args, { cwd: task.worktree, encoding: 'utf8', env: { ...process.env, HOME: app.home } })
const keys = async (...pressed: string[]) => {
  for (const key of pressed) await app.page.keyboard.press(key)
}
const dialog = () => app.page.getByRole('dialog', { name: 'Git branch operation' })
const field = () => dialog().getByRole('combobox')
const target = () => dialog().getByRole('definition').nth(1).innerText()
const marked = () => app.page.locator('.branch-list .marked').innerText()
async function openDialog(item: string) {
  await task.button('Task Git actions').click()
  await app.page.getByRole('menuitem', { name: item }).click()
  await dialog().waitFor()
  // Move the mouse pointer away. Otherwise the dialog would highlight the branch that appears under it.
  await app.page.mouse.move(0, 0)
}

test('to look at the other branches changes nothing until one is chosen', async () => {
  await openDialog('Sync & Push')
  await expect.poll(target).toBe('origin/task/hello')
  await field().focus()
  await keys('ArrowDown', 'ArrowDown')
  expect(await marked()).toBe('alpha')
  // With the list open, Escape closes just the list; the dialog stays and keeps its target. The
  // same key closes the dialog further down, once the list is shut.
  await keys('Escape')
  expect(await target()).toBe('origin/task/hello')
  expect(
    await dialog()
      .getByRole('radio', { name: /^Tracking branch/ })
      .isChecked(),
  ).toBe(true)

  await keys('Enter')
  await app.page.keyboard.type('a')
  // Alpha, beta, gamma and main all contain the typed letter, so six presses are more than these
  // four names. The step back up has to land on beta all the same.
  await keys('ArrowDown', 'ArrowDown', 'ArrowDown', 'ArrowDown', 'ArrowDown', 'ArrowDown', 'ArrowUp')
  expect(await marked()).toBe('beta')
  await keys('Enter')
  expect(await target()).toBe('origin/beta')
  // Opening the list again does not change the chosen branch.
  await keys('Enter', 'ArrowDown', 'Escape')
  expect([await target(), await field().inputValue()]).toEqual(['origin/beta', 'origin/beta'])
  await keys('Escape')
  await dialog().waitFor({ state: 'detached' })
  // Beta was chosen but never pushed to, so on the remote it must still be at HEAD~1; a push would
  // have moved it.
  expect(git('ls-remote', 'origin', 'beta')).toContain(git('rev-parse', 'HEAD~1').trim())
})

test('what is typed counts for the button, also while the list is open', async () => {
  await openDialog('Replace Branch')
  await expect.poll(target).toBe('origin/main')
  await field().fill('gam')
  // The text 'gam' is only the beginning of a branch name, so there is nothing to replace yet; the
  // full name 'gamma' counts without being picked from the list.
  expect(await task.button('Replace Branch').isDisabled()).toBe(true)
  await field().fill('gamma')
  await dialog().getByText('Replace From').first().click()
  expect([await target(), await app.page.locator('.branch-list').count()]).toEqual(['origin/gamma', 0])
  await keys('Escape')
})

test('after the project has moved a push waits until its user has said where to', async () => {
  const { page } = app
  const moved = join(app.home, 'moved.git')
  // The copy is taken before the task branch has been pushed, so neither repository has task/hello
  // at this point. That makes the final comparison conclusive.
  cpSync(task.origin, moved, { recursive: true })
  const address = 'https://git.example.com/platform/mere.git'
  git('config', '--global', `url.${moved}.insteadOf`, address)
  await task.button('Project actions for Mere').click()
  await page.getByRole('menuitem', { name: 'Edit' }).click()
  await page.getByLabel('Git repository URL *').fill(address)
  await task.button('Save Changes').click()
  const banner = page.locator('.workspace-banner')
  await banner.getByText('Push waits').waitFor()
  const push = async () => {
    await openDialog('Sync & Push')
    await expect.poll(target).toBe('origin/task/hello')
    await dialog().getByRole('button', { name: 'Sync & Push' }).click()
  }
  // This first attempt must be held back, with a message naming the old repository. The same steps
  // succeed below, after the decision.
  await push()
  await page.getByText(/^This would be pushed to .+origin\.git, but/).waitFor()

  await task.button('Create task').click()
  const decide = page.getByRole('dialog').getByRole('button', { name: /for the whole checkout$/ })
  await decide.waitFor()
  expect(await task.button('Save').isDisabled()).toBe(true)
  await decide.click()
  await page.getByText(/^This is the project repository/).waitFor()
  // Escape abandons the new task, but the decision made in its dialog holds: the banner disappears
  // and the push goes through.
  await keys('Escape')
  await banner.waitFor({ state: 'detached' })
  await push()
  await page.getByText('Created and pushed origin/task/hello.').waitFor()
  const head = git('rev-parse', 'HEAD').trim()
  expect([git('ls-remote', moved), git('ls-remote', task.origin)]).toEqual([
    expect.stringContaining(`${head}\trefs/heads/task/hello`),
    expect.not.stringContaining('task/hello'),
  ])
})

test('whoever resolves the conflicts of a push in an editor is led on until it has arrived', async () => {
  const { page } = app
  const edit = (folder: string, text: string) => writeFileSync(join(folder, 'a.txt'), text)
  const colleague = join(app.home, 'colleague')
  git('clone', '-q', git('remote', 'get-url', 'origin').trim(), colleague)
  // The files and commits change outside the application, so a focus event imitates the user
  // returning to its window.
  const isBack = () => page.evaluate(() => window.dispatchEvent(new Event('focus')))
  edit(task.worktree, 'mine\n')
  git('commit', '-qam', 'Mine')
  edit(colleague, 'theirs\n')
  // The identity is passed for this one commit only. Both sides have now changed a.txt from the
  // same base, 'mine' here and 'theirs' on main, which makes the conflict certain.
  git('-C', colleague, '-c', 'user.name=Bob', '-c', 'user.email=bob@example.com', 'commit', '-qam', 'Theirs')
  git('-C', colleague, 'push', '-q', 'origin', 'HEAD:main')

  await isBack()
  await openDialog('Sync & Push')
  await dialog().getByText('Other branch').click()
  await expect.poll(target).toBe('origin/main')
  await task.button('Sync & Push to main').click()
  await page.getByText('1 conflicted file: a.txt').waitFor()
  // Overwriting the whole file also removes the conflict markers; staging and committing are left
  // to Continue.
  edit(task.worktree, 'both\n')
  await isBack()
  await task.button('Continue').click()
  await task.button('Sync & Push').click()
  // The dialog must come back with main, the branch chosen before the conflict, and not with
  // task/hello, which the earlier pushes were offered.
  await expect.poll(target).toBe('origin/main')
  await task.button('Sync & Push to main').click()
  // Only the remote is asked repeatedly; the expected hash is read once, after the click.
  await expect.poll(() => git('ls-remote', 'origin', 'main')).toContain(git('rev-parse', 'task/hello').trim())
  await task.button('Sync & Push').waitFor({ state: 'detached' })
})
