import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync } from 'node:fs'
import http from 'node:http'
import https from 'node:https'
import { type AddressInfo, connect, type Server } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'

const folder = mkdtempSync(join(tmpdir(), 'authority-'))
const servers: Server[] = []
const portOf = async (server: Server) => {
  servers.push(server)
  await once(server.listen(0, '127.0.0.1'), 'listening')
  return (server.address() as AddressInfo).port
}

let secure: number
let proxy: number
/** What the proxy was asked to reach. */
const reached: string[] = []

beforeAll(async () => {
  const openssl = (...args: string[]) => execFileSync('openssl', args, { cwd: folder, stdio: 'pipe' })
  const key = ['-newkey', 'rsa:2048', '-nodes', '-days', '2']
  openssl('req', '-x509', ...key, '-subj', '/CN=Company', '-keyout', 'ca.key', '-out', 'ca.pem')
  openssl(
    ...[
      'req',
      '-x509',
      ...key,
      '-subj',
      '/CN=models.company',
      '-addext',
      'subjectAltName=DNS:models.company',
    ],
    ...['-CA', 'ca.pem', '-CAkey', 'ca.key', '-keyout', 'server.key', '-out', 'server.pem'],
  )
  const file = (name: string) => readFileSync(join(folder, name))
  const answer: http.RequestListener = async (request, response) =>
    response.end(`${request.method} ${await text(request)}`)
  secure = await portOf(https.createServer({ key: file('server.key'), cert: file('server.pem') }, answer))

  const server = http.createServer((request, response) => {
    reached.push(request.url ?? '')
    response.end('by the proxy')
  })
  server.on('connect', ({ url = '', headers }, socket) => {
    reached.push(url)
    if (headers['proxy-authorization'] !== `Basic ${btoa('ann:word')}`)
      return socket.end('HTTP/1.1 407 Proxy Authentication Required\r\n\r\n')
    const way = connect(secure, '127.0.0.1', () => {
      socket.write('HTTP/1.1 200 OK\r\n\r\n')
      way.pipe(socket).pipe(way)
    })
    for (const end of [way, socket]) end.on('error', () => {})
  })
  proxy = await portOf(server)
})
afterAll(() => {
  for (const server of servers) server.close()
})

/** Each test begins as a new process: what the machine trusts is asked once. */
let send: typeof import('./send.ts').send
beforeEach(async () => {
  vi.resetModules()
  ;({ send } = await import('./send.ts'))
  reached.length = 0
  vi.unstubAllEnvs()
  for (const name of ['NO_PROXY', 'no_proxy', 'HTTPS_PROXY', 'ALL_PROXY']) vi.stubEnv(name, '')
})

test('a service behind a proxy and with the certificate of a company is reached', async () => {
  vi.stubEnv('https_proxy', `http://ann:word@127.0.0.1:${proxy}`)
  const call = () => send('https://models.company/v1', { method: 'POST', body: 'é' })
  await expect(call()).rejects.toThrow('unable to verify the first certificate')
  vi.resetModules()
  ;({ send } = await import('./send.ts'))
  vi.stubEnv('SSL_CERT_FILE', join(folder, 'ca.pem'))
  expect(await text(await call())).toBe('POST é')
  expect(await text(await call())).toBe('POST é')
  expect(new Set(reached)).toEqual(new Set(['models.company:443']))
})

test('a proxy that refuses is named, and its answer is not taken for that of the service', async () => {
  vi.stubEnv('https_proxy', `http://127.0.0.1:${proxy}`)
  const { NotConnected } = await import('./send.ts')
  const refused = send('https://models.company/v1', { method: 'POST', body: '1' })
  await expect(refused).rejects.toThrow('The proxy refuses the connection: 407 Proxy Authentication Required')
  await expect(refused).rejects.toBeInstanceOf(NotConnected)
})

test('this machine and the hosts that the user has named are reached without the proxy', async () => {
  vi.stubEnv('http_proxy', `http://127.0.0.1:${proxy}`)
  const port = await portOf(http.createServer((_, response) => response.end('itself')))
  expect(await text(await send(`http://127.0.0.1:${port}/`))).toBe('itself')
  expect(await text(await send('http://models.company/v1'))).toBe('by the proxy')
  vi.stubEnv('NO_PROXY', '.company')
  await expect(send('http://models.company/v1')).rejects.toThrow('ENOTFOUND')
  expect(reached).toEqual(['http://models.company/v1'])
})

test('a call goes out again when the connection that was kept for it is closed at that moment', async () => {
  let calls = 0
  const server = http.createServer((_, response) => response.end(String(++calls)))
  const port = await portOf(server)
  const url = `http://127.0.0.1:${port}/`
  expect(await text(await send(url))).toBe('1')
  const closing = send(url, { method: 'POST', body: '' })
  server.closeIdleConnections()
  expect(await text(await closing)).toBe('2')
})
