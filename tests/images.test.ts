// Images in the real window: dialogs, clipboard and context menu.
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { DesktopBridge } from '../app/desktop/src/bridge/contract.ts'
import { build } from '../tools/build.ts'
import { type Driven, openApplication } from '../tools/drive.ts'

declare const quillmere: DesktopBridge

let app: Driven
beforeAll(async () => {
  await build()
  app = await openApplication()
})
afterAll(() => app?.close())

/** Returns a red image of 5 by 7 pixels, drawn by the browser. */
const paint = () =>
  app.page.evaluate(async () => {
    const canvas = document.createElement('canvas')
    Object.assign(canvas, { width: 5, height: 7 })
    const context = canvas.getContext('2d')!
    context.fillStyle = 'red'
    context.fillRect(0, 0, 5, 7)
    return canvas.toDataURL('image/jpeg')
  })

test('an image is picked, stored, saved elsewhere and copied to the clipboard and back', async () => {
  const { page, home } = app
  const picture = join(home, 'picture.jpg')
  const dataUrl = await paint()
  writeFileSync(picture, Buffer.from(dataUrl.split(',')[1]!, 'base64'))

  app.answerDialog(picture)
  const picked = await page.evaluate(() => quillmere.attachments.pickImage())
  expect(picked).toMatchObject({ ok: true, image: { dataUrl, name: 'picture.jpg', width: 5, height: 7 } })
  app.answerDialog(null)
  expect(await page.evaluate(() => quillmere.attachments.pickImage())).toEqual({ ok: false, cancelled: true })

  const saved = await page.evaluate(
    (url) =>
      quillmere.attachments.saveImage({ dataUrl: url, mimeType: '', name: '', userId: 'u', taskId: 't' }),
    dataUrl,
  )
  if (!saved.ok) throw new Error(saved.error)
  const { localPath } = saved.attachment
  expect(await page.evaluate((path) => quillmere.attachments.readImageDataUrl(path), localPath)).toBe(dataUrl)

  const copy = join(home, 'copy.jpg')
  app.answerDialog(copy)
  expect(await page.evaluate((path) => quillmere.attachments.saveImageAs(path), localPath)).toBe(true)
  expect(readFileSync(copy)).toEqual(readFileSync(picture))

  expect(await page.evaluate((path) => quillmere.attachments.showImageMenu(path), localPath)).toBe(true)
  await page.getByRole('menuitem', { name: 'Copy Image' }).click()
  await expect
    .poll(() => page.evaluate(() => quillmere.attachments.readClipboardImage()))
    .toMatchObject({ mimeType: 'image/png', width: 5, height: 7 })
})

test('the folder dialog answers the chosen folder', async () => {
  app.answerDialog(app.home)
  const choose = () => app.page.evaluate(() => quillmere.filesystem.selectDirectory({ defaultPath: '~' }))
  expect(await choose()).toBe(app.home)
  app.answerDialog(null)
  expect(await choose()).toBeNull()

  // If the user presses the button twice, the second dialog replaces the first, which returns null.
  const first = choose()
  const second = choose()
  expect(await first).toBeNull()
  app.answerDialog(app.home)
  expect(await second).toBe(app.home)
})
