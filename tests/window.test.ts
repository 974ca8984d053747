// The window, its page, and the messages between the page and the main process, in the real application.
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { chromium } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { DesktopBridge } from '../app/desktop/src/bridge/contract.ts'
import { build } from '../tools/build.ts'
import { type Driven, openApplication } from '../tools/drive.ts'

declare const quillmere: DesktopBridge

let app: Driven
beforeAll(async () => {
  await build()
  app = await openApplication({ env: { LC_ALL: 'zh_CN.UTF-8' } })
})
afterAll(() => app?.close())

const logged = (event: string) =>
  readdirSync(join(app.quillmereHome, 'logs'))
    .flatMap((file) =>
      readFileSync(join(app.quillmereHome, 'logs', file), 'utf8')
        .trim()
        .split('\n'),
    )
    .map((line) => JSON.parse(line))
    .filter((record) => record.event === event)

test('the page finds the application, in the main frame only', async () => {
  const { page, quillmereHome } = app
  expect(await page.title()).toBe('Quillmere')
  const seen = await page.evaluate(async () => ({
    paths: await quillmere.config.getLocalPaths(),
    icon: (await fetch('/icon.png')).headers.get('content-type'),
    language: navigator.language,
    bridge: Object.keys(window).filter((name) => /quillmere|deliver|showMenu/i.test(name)),
  }))
  expect(seen).toEqual({
    paths: {
      environment: 'stage',
      homePath: quillmereHome,
      workspacesPath: join(quillmereHome, 'workspaces'),
    },
    icon: 'image/png',
    language: 'zh-CN',
    bridge: ['quillmere'],
  })

  const frames = await page.evaluate(() => {
    const probe = `<script>parent.postMessage(['quillmere', 'quillmereSend', 'deliver'].map((name) => typeof window[name]), '*')</script>`
    const answers = ['allow-scripts', 'allow-scripts allow-same-origin'].map((sandbox) => {
      const frame = document.createElement('iframe')
      frame.setAttribute('sandbox', sandbox)
      frame.srcdoc = probe
      document.body.append(frame)
      return new Promise((resolve) =>
        addEventListener('message', ({ source, data }) => {
          if (source !== frame.contentWindow) return
          frame.remove()
          resolve(data)
        }),
      )
    })
    return Promise.all(answers)
  })
  expect(frames.flat()).toEqual(Array(6).fill('undefined'))
})

test('the icon of page and window has a dot while answers are unread', async () => {
  const icons = await app.page.evaluate(async () => {
    const seen: string[] = []
    for (const count of [2, 0]) {
      await quillmere.notifications.setUnreadTaskCompletions(count)
      seen.push(document.querySelector<HTMLLinkElement>('link[rel=icon]')!.href.slice(0, 14))
    }
    return seen
  })
  expect(icons).toEqual(['data:image/png', 'https://app.qu'])
})

test('text can be dropped into a field, files nowhere', async () => {
  const refused = await app.page.evaluate(() => {
    const drop = (target: Element, brought: File | string) => {
      const dataTransfer = new DataTransfer()
      if (typeof brought === 'string') dataTransfer.setData('text/plain', brought)
      else dataTransfer.items.add(brought)
      const event = new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true })
      return !target.dispatchEvent(event)
    }
    const field = document.querySelector('input')!
    return [drop(field, 'text'), drop(document.body, 'text'), drop(field, new File(['x'], 'x.html'))]
  })
  expect(refused).toEqual([false, true, true])
})

test('events arrive before the reply that they precede, and errors in their own words', async () => {
  const order = await app.page.evaluate(async () => {
    const seen: string[] = []
    const stop = quillmere.updates.onState(({ status }) => seen.push(`event ${status}`))
    seen.push(`reply ${(await quillmere.updates.check()).status}`)
    stop()
    seen.push(await quillmere.log.event(null as never).then(String, (error) => error.message))
    return seen
  })
  // Remove duplicates, because the application also checks for updates on its own.
  expect([...new Set(order)]).toEqual([
    'event unsupported',
    'reply unsupported',
    expect.stringContaining('null'),
  ])
})

test('no answer is too long for the way to the page, nor are several together', async () => {
  const folder = join(app.quillmereHome, 'cache')
  const long = { most: 25_000_000, more: 120_000_000 }
  // Use quotation marks: each takes two characters as JSON, and two more when the JSON is sent to the page as a string.
  for (const [name, length] of Object.entries(long))
    writeFileSync(join(folder, `${name}.json`), JSON.stringify('"'.repeat(length / 2)))
  const answers = await app.page.evaluate(() =>
    Promise.all(
      ['most', 'more', 'most', 'most'].map((name) =>
        quillmere.cache.readJson(`${name}.json`).then(
          (text) => (text as string).length,
          (error) => error.message,
        ),
      ),
    ),
  )
  expect(answers).toEqual([12_500_000, 'The answer is too long to be shown.', 12_500_000, 12_500_000])
})

test('nothing leads out of the page, and web and mail addresses go to the system', async () => {
  const { page } = app
  const ways: Record<string, (address: string) => void> = {
    script: (address) => location.assign(address),
    window: (address) => void open(address),
    link: (address) => Object.assign(document.createElement('a'), { href: address }).click(),
    'link to a new window': (address) => {
      const link = Object.assign(document.createElement('a'), { href: address, target: '_blank' })
      document.body.append(link)
      link.click()
      link.remove()
    },
    'middle click': (address) => {
      const link = Object.assign(document.createElement('a'), { href: address })
      document.body.append(link)
      link.dispatchEvent(new MouseEvent('auxclick', { button: 1, bubbles: true, cancelable: true }))
      link.remove()
    },
    form: (address) => {
      const form = Object.assign(document.createElement('form'), { action: address })
      document.body.append(form)
      form.submit()
      form.remove()
    },
  }
  await page.evaluate(() => Object.assign(window, { mark: 'same document' }))
  for (const [name, go] of Object.entries(ways))
    for (const address of [
      `https://example.com/${name.replaceAll(' ', '-')}`,
      '/src/main.ts',
      'data:text/html,x',
      'about:blank',
    ])
      await page.evaluate(`(${go})(${JSON.stringify(address)})`)
  await page.evaluate(() => open('mailto:a@example.com'))
  await expect
    .poll(() => app.openedOutside())
    .toEqual([
      'https://example.com/window',
      'https://example.com/link-to-a-new-window',
      'https://example.com/middle-click',
      'mailto:a@example.com',
    ])
  expect(await page.evaluate('mark')).toBe('same document')
  expect(page.context().pages()).toEqual([page])
})

test('the keys of the browser do nothing, whatever letters are on them', async () => {
  const kept = await app.page.evaluate(() => {
    const press = (key: string, shiftKey = false) => {
      const keyCode = key.charCodeAt(0)
      const event = { key: 'ж', keyCode, ctrlKey: true, shiftKey, cancelable: true }
      return !dispatchEvent(new KeyboardEvent('keydown', event))
    }
    return {
      plain: [...'WNTPCVAFR'].filter((key) => press(key)),
      shift: [...'WNTPIVR'].filter((key) => press(key, true)),
    }
  })
  expect(kept).toEqual({ plain: [...'WNTP'], shift: [...'WNTPI'] })
})

test('a document in a frame stays where it is, and the attempt is logged', async () => {
  const frame = await app.page.evaluateHandle((): HTMLIFrameElement => {
    const element: HTMLIFrameElement = document.createElement('iframe')
    element.setAttribute('sandbox', 'allow-scripts')
    element.srcdoc = '<p>wiki</p><script>location.href = "https://example.com/"</script>'
    document.body.append(element)
    return element
  })
  await expect
    .poll(() => logged('blocked_embedded_navigation'))
    .toMatchObject([{ level: 'warn', scope: 'wiki.security', details: { scheme: 'https' } }])
  const content = await frame.asElement()!.contentFrame()
  expect(await content!.textContent('p')).toBe('wiki')
  await frame.evaluate((element) => element.remove())
})

test('a question of the page waits for the user', async () => {
  const { page } = app
  for (const answer of [true, false]) {
    page.once('dialog', (dialog) => (answer ? dialog.accept() : dialog.dismiss()))
    expect(await page.evaluate(() => confirm('Really?'))).toBe(answer)
  }
})

test('a reload starts afresh, and so does a page whose process has crashed', async () => {
  const { page, quillmereHome } = app
  await page.evaluate(() => Object.assign(window, { mark: 'before' }))
  await page.reload()
  expect(
    await page.evaluate(async () => [
      typeof (window as { mark?: string }).mark,
      (await quillmere.config.getLocalPaths()).environment,
    ]),
  ).toEqual(['undefined', 'stage'])

  const session = await page.context().newCDPSession(page)
  session.send('Page.crash').catch(() => {})
  await page.waitForEvent('crash')
  // The test's connection to the browser still sees the crashed page. Only a new connection sees the page that replaced
  // it.
  const port = readFileSync(join(quillmereHome, 'session-data', 'DevToolsActivePort'), 'utf8').split('\n')[0]
  const version = async () => {
    const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
    const [shown] = browser.contexts()[0]!.pages()
    // Without a limit, this would sometimes wait forever: a script that is sent while the browser replaces the page's
    // process gets no answer.
    const answer = await Promise.race([
      shown?.evaluate(() => quillmere.version).catch(() => undefined),
      pause(5000),
    ])
    await browser.close()
    return answer
  }
  await expect.poll(version).toMatch(/^\d/)
})
