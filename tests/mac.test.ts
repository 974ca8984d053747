// Behaviour on a Mac: the application keeps running without a window, and its browser may be the one that the user
// uses, too.
import { existsSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { createOrigin, emptyFolder, git } from '../app/desktop/src/main/workspace/testing/repositories.ts'
import { caller } from '../services/cloud/src/testing/people.ts'
import { build } from '../tools/build.ts'
import { type Driven, openApplication } from '../tools/drive.ts'
import { isInstalled } from '../tools/system.mjs'
import { openDisplay } from './testing/display.ts'
import { likeMac } from './testing/like-mac.ts'

const address = 'https://git.example.com/mere.git'

describe.skipIf(!isInstalled('Xvfb'))('on a Mac', () => {
  let mac: ReturnType<typeof likeMac>
  let display: Awaited<ReturnType<typeof openDisplay>>
  let app: Driven
  beforeAll(async () => {
    await build()
    mac = likeMac()
    display = await openDisplay()
    app = await openApplication({ window: true, env: { ...mac.env, DISPLAY: display.name } })
  })
  afterAll(async () => {
    await app?.close()
    display.close()
    mac.remove()
  })

  const button = (name: string) => app.page.getByRole('button', { name, exact: true })
  const fill = (label: string, text: string) => app.page.getByLabel(label, { exact: true }).fill(text)

  test('a task is made in a folder of the dialog, which begins where there is one', async () => {
    const { session } = app.cloud.account({
      email: 'ada@example.com',
      password: 'pass-word',
      displayName: 'Ada',
    })
    git(createOrigin(), 'config', '--global', `url.${createOrigin()}.insteadOf`, address)
    const ada = caller(app.cloud.url, session.token)
    const { project } = (await ada('POST /projects', { name: 'Mere', repositoryUrl: address })).body
    await ada(`POST /projects/${project.id}/workflows`, { name: 'Release' })
    await fill('Email', 'ada@example.com')
    await fill('Password', 'pass-word')
    await button('Sign in').click()
    await button('Create task').first().click()
    await fill('Title *', 'Say hello')
    await fill('Working branch', 'task/hello')
    await fill('Workspace directory *', join(app.quillmereHome, 'workspaces', 'mere'))
    await button('Choose local directory').click()
    mac.answerDialog(emptyFolder('code'))
    await button('Save').click()
    await app.page.getByRole('dialog').waitFor({ state: 'detached' })
    expect(mac.calls('osascript')).toEqual([`folder Select working dir ${app.quillmereHome}`])
  })

  test('the agent works on while no window is open, and one more start shows what it has done', async () => {
    const held = join(app.home, 'held')
    writeFileSync(held, '')
    const composer = app.page.getByPlaceholder(/^Ask the agent /)
    await composer.fill(
      `@run while [ -e '${held}' ]; do sleep 0.05; done; echo hello > hello.txt\n@say Done without you.`,
    )
    await composer.press('Enter')
    await app.page.getByText('Started command').first().waitFor()
    const context = app.page.context()
    // Simulate a shutdown of the Mac, in which nobody responds to the question whether to close the window. The window
    // must close all the same.
    const asked = app.page.waitForEvent('dialog')
    const closed = app.page.waitForEvent('close')
    await app.page.close({ runBeforeUnload: true })
    expect((await asked).type()).toBe('beforeunload')
    await closed
    rmSync(held)
    expect(existsSync(`/proc/${app.pid}`)).toBe(true)
    const next = context.waitForEvent('page')
    expect(await app.startAgain()).toEqual({ code: 0 })
    await next
    await button('#1 Say hello').first().click()
    await app.page.getByText('Done without you.', { exact: true }).waitFor()
    await button('Commit').click()
    await app.page.getByRole('status').filter({ hasText: 'Commit' }).getByText('Completed').waitFor()
  })

  test("what the system hands to our browser goes to the user's own, or brings our window back", async () => {
    const context = app.page.context()
    const system = await context.browser()!.newBrowserCDPSession()
    const open = (url: string) => system.send('Target.createTarget', { url, newWindow: true })
    const passedOn = `-n -a ${mac.env.QUILLMERE_BROWSER}`
    await open('https://example.com/from?mail')
    await open('chrome://version/')
    await open('chrome://newtab/')
    await expect
      .poll(() => mac.calls('open'))
      .toEqual([`${passedOn} --args https://example.com/from?mail`, passedOn])
    await app.page.close()
    const next = context.waitForEvent('page', (page) => page.url().startsWith('https://app.'))
    await open('chrome://newtab/')
    await next
    await button('#1 Say hello').first().waitFor()
    expect(mac.calls('open')).toHaveLength(2)
  })

  test('it ends when its user ends it', async () => {
    await app.page.close()
    await app.quit()
    expect(existsSync(`/proc/${app.pid}`)).toBe(false)
  })
})
