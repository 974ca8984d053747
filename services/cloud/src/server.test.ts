import { once } from 'node:events'
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { createServer, request } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { chromium } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { findBrowser } from '../../../app/desktop/src/host/find-browser.mjs'
import { caller, openCloud, pageOrigin } from './testing/people.ts'

test('the page may use every method from its origin; another page gets nothing and changes nothing', async () => {
  const cloud = await openCloud()
  const ann = cloud.person('ann')
  const other = createServer((_request, response) => response.end('<title>Other</title>')).listen(
    0,
    '127.0.0.1',
  )
  await once(other, 'listening')
  const browser = await chromium.launch({
    executablePath: findBrowser()!,
    // Turn off the browser's question whether a page may send requests to this machine.
    args: ['--no-sandbox', '--disable-features=LocalNetworkAccessChecks'],
  })
  onTestFinished(async () => {
    await browser.close()
    other.close()
  })
  const page = await browser.newPage()
  await page.route(`${pageOrigin}/**`, (route) =>
    route.fulfill({ contentType: 'text/html', body: '<title>Q</title>' }),
  )
  const call = (method: string, path: string, body?: object) =>
    page.evaluate(
      async ([url, token, method, body]) => {
        const headers = {
          authorization: `Bearer ${token}`,
          accept: 'application/json',
          'x-quillmere-client-version': '1',
          ...(body && { 'content-type': 'application/json' }),
        }
        try {
          const answer = await fetch(url!, { method: method!, headers, ...(body && { body }) })
          const { error } = (await answer.json()) as { error?: { message: string } }
          return [answer.status, error?.message]
        } catch {
          return 'nothing'
        }
      },
      [cloud.url + path, ann.token, method, body && JSON.stringify(body)],
    )

  await page.goto(pageOrigin)
  expect(await call('GET', '/me')).toEqual([200, undefined])
  expect(await call('PATCH', '/me', { displayName: 'Anna' })).toEqual([200, undefined])
  expect(await call('POST', '/projects', { name: 1 })).toEqual([400, expect.stringContaining('name')])
  expect(await call('DELETE', '/nothing')).toEqual([404, expect.any(String)])
  cloud.answer('GET /me', { status: 503, body: { error: { message: 'Busy' } } })
  expect(await call('GET', '/me')).toEqual([503, 'Busy'])

  await page.goto(`http://127.0.0.1:${(other.address() as AddressInfo).port}`)
  expect(await call('GET', '/me')).toBe('nothing')
  expect(await call('PATCH', '/me', { displayName: 'Eve' })).toBe('nothing')
  expect((await ann('GET /me')).body.user.displayName).toBe('Anna')
})

test('a request under another host name is refused', async () => {
  const cloud = await openCloud()
  const asked = request(`${cloud.url}/me`, { headers: { host: 'evil.example' } }).end()
  const [answer] = await once(asked, 'response')
  answer.resume()
  expect(answer.statusCode).toBe(403)
})

test('answers can be late, wrong or missing, for the named calls alone', async () => {
  const cloud = await openCloud()
  const ann = cloud.person('ann')
  const rename = (displayName: string) => ann('PATCH /me', { displayName })

  const held = cloud.hold('GET /me')
  const late = ann('GET /me')
  await held.arrived
  await rename('Later')
  held.release()
  expect((await late).body.user.displayName).toBe('ann')

  cloud.answer('PATCH /me', { status: 500, body: '<p>No</p>' }, 1)
  await expect(rename('Never')).rejects.toThrow()
  expect((await ann('GET /me')).body.user.displayName).toBe('Later')
  cloud.cut('PATCH /me')
  await expect(rename('Cut')).rejects.toThrow()
  expect((await ann('GET /me')).body.user.displayName).toBe('Cut')

  cloud.delay('GET /projects/*', 1000)
  const answered: string[] = []
  const ask = async (call: string) => {
    await ann(call)
    answered.push(call)
  }
  await Promise.all([ask('GET /projects/none'), ask('GET /projects')])
  expect(answered).toEqual(['GET /projects', 'GET /projects/none'])

  await cloud.offline(true)
  await expect(ann('GET /me')).rejects.toThrow()
  await cloud.offline(false)
  expect((await ann('GET /me')).status).toBe(200)

  await caller(cloud.url)('POST /auth/login', { email: 'ann@example.com', password: 'a secret' })
  const [login] = cloud.requests('POST /auth/login')
  expect(login).toMatchObject({
    status: 401,
    body: { email: 'ann@example.com' },
    answeredAt: expect.any(Number),
  })
  expect(JSON.stringify(cloud.requests())).not.toMatch(new RegExp(`a secret|${ann.token}`))
})

test('the feed serves plain files of its own folder', async () => {
  const cloud = await openCloud()
  const folder = join(cloud.dataFolder, 'binaries')
  mkdirSync(folder)
  writeFileSync(join(folder, 'latest 1.yml'), 'version: 1')
  symlinkSync('../records.jsonl', join(folder, 'link'))
  const get = async (name: string) => {
    const answer = await fetch(`${cloud.url}/binaries/desktop/macos/${name}`)
    return answer.ok ? answer.text() : answer.status
  }
  expect(await get('latest%201.yml')).toBe('version: 1')
  expect(
    (await fetch(`${cloud.url}/binaries/desktop/windows/latest%201.yml`, { method: 'HEAD' })).status,
  ).toBe(200)
  for (const name of ['..%2Frecords.jsonl', 'link', '%2e%2e', 'none', '%00'])
    expect(await get(name)).toBe(404)
})
