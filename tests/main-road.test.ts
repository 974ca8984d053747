// The main road, walked by hand in the real application: sign in, make a project, a workflow and a task, let the
// agent work, and bring its change to the remote.
import { execFileSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { build } from '../tools/build.ts'
import { type Driven, openApplication } from '../tools/drive.ts'

let app: Driven
let origin: string
const address = 'https://git.example.com/mere.git'
const git = (...args: string[]) => execFileSync('git', args, { encoding: 'utf8', stdio: 'pipe' })

beforeAll(async () => {
  await build()
  app = await openApplication()
  app.cloud.account({ email: 'ada@example.com', password: 'pass-word-of-ada', displayName: 'Ada' })
  origin = join(app.home, 'origin.git')
  git('init', '-q', '--bare', '-b', 'main', origin)
  writeFileSync(join(app.home, '.gitconfig'), `[url "${origin}"]\n  insteadOf = ${address}\n`)
})
afterAll(() => app?.close())

const button = (name: string) => app.page.getByRole('button', { name, exact: true })
const press = (name: string) => button(name).click()
const fill = (label: string, text: string) => app.page.getByLabel(label, { exact: true }).fill(text)
const dialogCloses = () => app.page.getByRole('dialog').waitFor({ state: 'detached' })
const shows = (text: string) => app.page.getByText(text, { exact: true }).waitFor()
const composer = () => app.page.getByPlaceholder('Ask the agent about this task branch...')
async function prompt(text: string): Promise<void> {
  await composer().fill(text)
  await composer().press('Enter')
}

test('a user signs in and makes a project, a workflow and a task with its worktree', async () => {
  await fill('Email', 'ada@example.com')
  await fill('Password', 'pass-word-of-ada')
  await press('Sign in')

  await button('New Project').first().click()
  await fill('Project name *', 'Mere')
  await fill('Git repository URL *', address)
  await press('Test')
  await app.page.getByRole('status').filter({ hasText: 'Repository is reachable but empty.' }).waitFor()
  await press('Create Project')
  await dialogCloses()
  // The repository had no commit to work on.
  expect(git('-C', origin, 'ls-tree', '--name-only', 'main')).toContain('README.md')

  await button('Workflows').first().click()
  await press('Create workflow')
  await fill('Name *', 'Release')
  await press('Save')
  await dialogCloses()

  await press('Create task')
  await fill('Title *', 'Say hello')
  await fill('Working branch', 'task/hello')
  mkdirSync(join(app.home, 'code'))
  app.answerDialog(join(app.home, 'code'))
  await press('Choose local directory')
  await press('Save')
  await dialogCloses()
  await app.page.getByRole('heading', { name: '#1 Say hello' }).first().waitFor()
})

test('the agent works on a prompt, and its answer is there with what it changed', async () => {
  await prompt('Greet the world.\n@run echo hello > hello.txt\n@say There is a greeting now.')
  await shows('There is a greeting now.')
})

test('the change is looked at, committed and pushed', async () => {
  await press('Show Changes')
  await app.page.getByRole('button', { name: 'hello.txt' }).click()
  await shows('+hello')
  await press('Commit')
  await shows('No uncommitted changes')

  await press('Task Git actions')
  await app.page.getByRole('menuitem', { name: 'Sync & Push' }).click()
  await press('Sync & Push to task/hello')
  await shows('Created and pushed origin/task/hello.')
  expect(git('-C', origin, 'show', 'task/hello:hello.txt')).toBe('hello\n')
})
