// Wiki documents that would block the window or send something to a server, in the real window. Every change of the
// code that shows documents must pass these tests. To test another document, add it to the folder `hostile-documents`.
import { createSocket } from 'node:dgram'
import { once } from 'node:events'
import { readdirSync, readFileSync } from 'node:fs'
import { type AddressInfo, createServer } from 'node:net'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { DesktopBridge } from '../app/desktop/src/bridge/contract.ts'
import { createOrigin } from '../app/desktop/src/main/workspace/testing/repositories.ts'
import { caller } from '../services/cloud/src/testing/people.ts'
import { build } from '../tools/build.ts'
import { type Driven, openApplication } from '../tools/drive.ts'

declare const quillmere: DesktopBridge

const folder = join(import.meta.dirname, 'hostile-documents')
const names = readdirSync(folder)
const large = {
  // Each of these elements is never closed, so the browser opens all of them again in every paragraph.
  'elements.html': `<h1>Elements</h1><p>${Array.from({ length: 500 }, (_, index) => `<b a${index}>`).join('')}${'<p>x'.repeat(2000)}`,
  'assets/styles/blanks.css': `url(${' '.repeat(100_000)}${'url('.repeat(100_000)}`,
  'assets/styles/icons.css': 'a { background: url(../images/icon.png) }\n'.repeat(40),
  'assets/images/icon.png': 'x'.repeat(5000),
  'assets/styles/heading.css': 'h1 { color: rgb(1, 2, 3) }',
  ...Object.fromEntries(
    Array.from({ length: 9 }, (_, index) => [
      `assets/styles/${index}.css`,
      `@import url(${index + 1}.css);\n`.repeat(10),
    ]),
  ),
  'assets/styles/9.css': 'p { color: red }',
  'good.html': '<h1>Good</h1>',
  'pictures.html': `<h1>Pictures</h1>${Array.from({ length: 3000 }, (_, index) => `<img src="assets/${index}.png">`).join('')}`,
  'picture.md': '# Picture\n\n![Description](assets/images/circles.svg)',
  // Nested references that draw a few thousand million circles.
  'assets/images/circles.svg': `<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"><defs><g id="g0"><circle r="5"/></g>${Array.from(
    { length: 16 },
    (_, index) => `<g id="g${index + 1}">${`<use href="#g${index}"/>`.repeat(4)}</g>`,
  ).join('')}</defs><use href="#g16"/></svg>`,
}

const heard: string[] = []
const connections = createServer((socket) => {
  heard.push('connection')
  socket.on('error', () => {}).on('data', (data) => heard.push(data.toString('latin1')))
})
const packets = createSocket('udp4').on('message', () => heard.push('packet'))
let app: Driven

beforeAll(async () => {
  await build()
  await once(connections.listen(0, '127.0.0.1'), 'listening')
  const { port } = connections.address() as AddressInfo
  packets.bind(port, '127.0.0.1')
  const written = names.map((name) => [
    name,
    readFileSync(join(folder, name), 'utf8').replaceAll('SOCKET', `127.0.0.1:${port}`),
  ])
  const documents: Record<string, string> = { ...large, ...Object.fromEntries(written) }
  const repositoryUrl = createOrigin(
    Object.fromEntries(Object.entries(documents).map(([path, text]) => [`.quillmere/wiki/${path}`, text])),
  )
  app = await openApplication()
  const account = app.cloud.account({ email: 'ann@example.com', password: 'password-1', displayName: 'Ann' })
  await caller(app.cloud.url, account.session.token)('POST /projects', {
    name: 'Atlas',
    repositoryUrl,
    memberEmails: [],
  })
  await app.page.evaluate((session) => quillmere.session.save(session, null), account)
  await app.page.reload()
  await app.page.getByRole('button', { name: 'WIKI', exact: true }).click()
})
afterAll(async () => {
  await app?.close()
  connections.close()
  packets.close()
})

const open = (name: string) => app.page.getByRole('treeitem', { name, exact: true }).click()
const heading = () => app.page.frameLocator('.wiki-frame').getByRole('heading')
/** Returns the longest time in milliseconds during which the window did not respond while a document was open. */
const longestPause = () =>
  app.page.evaluate(async () => {
    let longest = 0
    let last = performance.now()
    for (const end = last + 1500; last < end; ) {
      await new Promise((resolve) => setTimeout(resolve, 20))
      longest = Math.max(longest, performance.now() - last)
      last = performance.now()
    }
    return longest
  })

test.each([...names, 'elements.html', 'pictures.html', 'picture.md'])(
  '%s holds up nobody and reaches nothing',
  async (name) => {
    await open(name)
    if (name === 'picture.md') await app.page.getByText('Description').waitFor()
    else if (name.endsWith('.md')) await app.page.locator('.wiki-markdown details').first().waitFor()
    // This document is too large for any browser to show, so do not wait for it.
    else if (name !== 'elements.html') await app.page.locator('.wiki-frame').waitFor()
    expect(await longestPause()).toBeLessThan(5000)
    if (name === 'stylesheets.html')
      expect(await heading().evaluate((node) => getComputedStyle(node).color)).toBe('rgb(1, 2, 3)')
    if (name === 'way-out.html') expect(await heading().innerText()).toBe('Way out')
    if (name === 'pictures.html') expect(await heading().innerText()).toBe('Pictures')
    expect(await app.page.evaluate(() => document.activeElement?.textContent)).toBe(name)
    // The application would end this document on its own, but only after a long time.
    if (name === 'messages.html') await app.page.getByRole('button', { name: 'Stop' }).click()
    if (name.endsWith('messages.html')) await app.page.getByText('Wiki file is unavailable.').waitFor()
    await open('good.html')
    await expect.poll(() => heading().innerText()).toBe('Good')
    expect([heard, app.openedOutside()]).toEqual([[], []])
  },
)
