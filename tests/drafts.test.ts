// Unsent prompts are restored when the real application starts again, however it has ended.
import { afterAll, beforeAll, expect, test } from 'vitest'
import { build } from '../tools/build.ts'
import { openApplication } from '../tools/drive.ts'
import { type Application, openPlaces, type Place } from './testing/conversation-places.ts'

let app: Application
let user: Awaited<ReturnType<typeof openPlaces>>
beforeAll(async () => {
  await build()
  app = await openApplication()
  user = await openPlaces(app)
})
afterAll(() => app?.close())

const composer = () => app.page.locator('.task-composer textarea')
const pictures = () => app.page.locator('.composer-attachments img')

async function paste(): Promise<void> {
  await composer().evaluate(async (box) => {
    const canvas = new OffscreenCanvas(8, 8)
    canvas.getContext('2d')!.fillRect(0, 0, 8, 8)
    const clipboardData = new DataTransfer()
    clipboardData.items.add(new File([await canvas.convertToBlob()], 'lamp.png', { type: 'image/png' }))
    box.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  })
  await pictures().waitFor()
}

test('each task and chat has its own text and pictures again, whatever ended the page', async () => {
  const endings: Record<string, () => Promise<unknown>> = {
    reload: () => app.page.reload(),
    'a new start': () => app.restart(),
    'a crash of the page': async () => {
      const session = await app.page.context().newCDPSession(app.page)
      void session.send('Page.crash').catch(() => {})
      await app.page.waitForEvent('crash')
      await app.restart()
    },
    'a kill': async () => {
      await app.kill('main')
      await app.restart()
    },
    'the end of the session': async () => {
      app.cloud.endSessions('ann@example.com')
      await app.page.getByText('Your session has ended.').waitFor()
      // The sign-in form already contains the e-mail address, and the password field has the focus.
      await app.page.keyboard.type('password-1')
      await app.page.keyboard.press('Enter')
    },
  }
  const [first, second] = user.places as [Place, Place]
  const chats: Place[] = []
  for (const name of ['alpha', 'beta']) {
    chats.push(await user.startChat(name))
    await user.send(`@say ${name}`)
    await app.page.locator('.chat-row-main', { hasText: name }).waitFor()
  }
  const places = [first, second, ...chats]
  for (const [ending, end] of Object.entries(endings)) {
    for (const place of places) {
      await user.show(place)
      await composer().fill(`${place.name} before ${ending}`)
    }
    if (!(await pictures().count())) await paste()
    const isSudden = ending.startsWith('a crash') || ending === 'a kill'
    // If the application ends suddenly, the text of the last half second may be lost. So wait longer.
    if (isSudden) await app.page.waitForTimeout(1000)
    await end()
    for (const place of places) {
      await user.show(place)
      await expect.poll(() => composer().inputValue()).toBe(`${place.name} before ${ending}`)
    }
    await pictures().waitFor()
  }

  await user.startChat('gamma')
  expect(await composer().inputValue()).toBe('')
  await user.show(chats[1]!)
  await composer().press('Enter')
  await expect.poll(() => composer().inputValue()).toBe('')
  await app.page.reload()
  await user.show(chats[1]!)
  expect([await composer().inputValue(), await pictures().count()]).toEqual(['', 0])
})
