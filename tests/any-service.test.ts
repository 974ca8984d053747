// The main road against a service that answers as inconveniently as it may, on two machines of one user.
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { emptyFolder, emptyOrigin, git } from '../app/desktop/src/main/workspace/testing/repositories.ts'
import { build } from '../tools/build.ts'
import { type Driven, openApplication } from '../tools/drive.ts'

/**
 * Two application instances share one service: office brings it up with the habits below, and home
 * is pointed at its address. The first test signs up, creates a project and a task and pushes a
 * commit; the second signs in to the same account at home, continues that task and looks at the
 * result from office again. Account, task and repository carry over, so the tests must run in this
 * order.
 */
const origin = emptyOrigin()
const address = 'https://git.example.com/far.git'
const email = 'eve@example.com'
const habits = {
  knowsNoPage: true,
  wantsName: true,
  compresses: true,
  hangsUp: true,
  delayMs: 50,
  isTerse: true,
  pagesByArrival: true,
  oneDesktop: 'first' as const,
}
let office: Driven
let home: Driven

beforeAll(async () => {
  await build()
  office = await openApplication({ cloud: { habits } })
  home = await openApplication({ env: { QUILLMERE_LOCAL_CLOUD: office.cloud.url } })
  // Git replaces the address at the start of a URL with the path of the local repository, so
  // nothing has to reach git.example.com.
  git(origin, 'config', '--global', `url.${origin}.insteadOf`, address)
})
// If the setup fails early, either variable may still be undefined, hence the question marks.
afterAll(() => Promise.all([office?.close(), home?.close()]))

function user(page: Page) {
  // Without the exact match, 'Sync & Push' would also find 'Sync & Push to task/hello', and
  // Playwright refuses to click when several elements match.
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const shows = (text: string) => page.getByText(text, { exact: true }).waitFor()
  return {
    button,
    shows,
    press: (name: string) => button(name).click(),
    fill: (label: string, text: string) => page.getByLabel(label, { exact: true }).fill(text),
    dialogCloses: () => page.getByRole('dialog').waitFor({ state: 'detached' }),
    async prompt(text: string) {
      const composer = page.getByPlaceholder(/^Ask the agent /)
      await composer.fill(text)
      await composer.press('Enter')
    },
    done: (title: string) =>
      page.getByRole('status').filter({ hasText: title }).getByText('Completed').first().waitFor(),
  }
}

test('a new user gets from signing up to the pushed commit', async () => {
  const { button, press, fill, dialogCloses, prompt, shows, done } = user(office.page)
  await press('Create account')
  await fill('Email', email)
  await fill('Name', 'Eve')
  await fill('Password', 'pass-word-of-eve')
  await press('Send code')
  await office.page.getByRole('status').waitFor()
  await fill('Email code', office.cloud.emailCode(email, 'register')!)
  await press('Create account')

  await button('New Project').first().click()
  await fill('Project name *', 'Far')
  await fill('Git repository URL *', address)
  await press('Test')
  await office.page.getByRole('status').filter({ hasText: 'Repository is reachable but empty.' }).waitFor()
  await press('Create Project')
  await dialogCloses()
  await button('Workflows').first().click()
  await fill('Name *', 'Release')
  await press('Save')
  await dialogCloses()
  await button('Create task').last().click()
  await fill('Title *', 'Say hello')
  await fill('Working branch', 'task/hello')
  // The folder is supplied before the press, so the answer is ready when the button asks for a
  // directory.
  office.answerDialog(emptyFolder('office'))
  await press('Choose local directory')
  await press('Save')
  await dialogCloses()

  await prompt('@run echo hello > hello.txt\n@say There is a greeting now.')
  await shows('There is a greeting now.')
  await press('Commit')
  await done('Commit')
  await press('Task Git actions')
  await office.page.getByRole('menuitem', { name: 'Sync & Push' }).click()
  await press('Sync & Push to task/hello')
  await done('Sync & Push')
  // The expected text has no newline although echo writes one, so the comparison relies on the git
  // helper trimming its output.
  expect(git(origin, 'show', 'task/hello:hello.txt')).toBe('hello')
})

test('the work goes on at another machine', async () => {
  const { page } = home
  const { press, fill, prompt, shows, done } = user(page)
  await fill('Email', email)
  await fill('Password', 'pass-word-of-eve')
  await press('Sign in')
  await page.getByRole('button', { name: '#1 Say hello' }).first().click()
  await shows('There is a greeting now.')
  home.answerDialog(emptyFolder('home'))
  await press('Repair')
  await page.getByText('Workspace ready.').first().waitFor()
  // This appends, so it also proves that the new folder received the first commit: from an empty
  // checkout the file would hold only 'again', not 'hello' and 'again'.
  await prompt('@run echo again >> hello.txt\n@say And one more.')
  await shows('And one more.')
  await press('Commit')
  await done('Commit')
  await page.getByRole('button', { name: 'Task Git actions' }).click()
  await page.getByRole('menuitem', { name: 'Sync & Push' }).click()
  await press('Sync & Push to task/hello')
  // The push is still running after the click, and until it arrives the branch shows just 'hello',
  // so the check is repeated.
  await expect.poll(() => git(origin, 'show', 'task/hello:hello.txt')).toBe('hello\nagain')

  await office.page.reload()
  await office.page.getByRole('button', { name: '#1 Say hello' }).first().click()
  await user(office.page).shows('And one more.')
})
