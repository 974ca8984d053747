import http from 'node:http'
import { connect, createServer, type Server } from 'node:net'
import { text } from 'node:stream/consumers'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { portOf, startCompany } from './testing/company.ts'

const servers: Server[] = []
const serve = (listener: http.RequestListener) => {
  const server = http.createServer(listener)
  servers.push(server)
  return server
}

let company: Awaited<ReturnType<typeof startCompany>>
beforeAll(async () => {
  const service = serve(async (request, response) => response.end(`${request.method} ${await text(request)}`))
  company = await startCompany(await portOf(service))
})
afterAll(() => {
  company.close()
  for (const server of servers) server.close()
})

/** Load the module again for each test, because it reads the machine's certificates only once per process. */
let send: typeof import('./send.ts').send
beforeEach(async () => {
  vi.resetModules()
  ;({ send } = await import('./send.ts'))
  company.reached.length = 0
  vi.unstubAllEnvs()
  for (const name of ['NO_PROXY', 'no_proxy', 'HTTPS_PROXY', 'ALL_PROXY']) vi.stubEnv(name, '')
})

test('a service behind a proxy and with the certificate of a company is reached', async () => {
  // The proxy's address lacks "http://". Git and curl accept that, too.
  vi.stubEnv('https_proxy', company.proxy.replace('http://', ''))
  const call = () => send('https://models.company/v1', { method: 'POST', body: 'é' })
  await expect(call()).rejects.toThrow('unable to verify the first certificate')
  vi.resetModules()
  ;({ send } = await import('./send.ts'))
  vi.stubEnv('SSL_CERT_FILE', company.certificate)
  expect(await text(await call())).toBe('POST é')
  expect(await text(await call())).toBe('POST é')
  expect(new Set(company.reached)).toEqual(new Set(['models.company:443']))
})

test('a service that can only be reached through the proxy in the settings of the system is reached', async () => {
  vi.stubEnv('SSL_CERT_FILE', company.certificate)
  const { host, port, hostname } = new URL(company.proxy)
  const login = company.proxy.replace(/^http:\/\/|@.*/g, '')
  for (const settings of [
    `  HTTPEnable : 0\n  HTTPSEnable : 1\n  HTTPSPort : ${port}\n  HTTPSProxy : ${login}@${hostname}\n`,
    `    ProxyEnable    REG_DWORD    0x1\r\n    ProxyServer    REG_SZ    ${login}@${host}\r\n`,
    `    ProxyEnable    REG_DWORD    0x1\r\n    ProxyServer    REG_SZ    http=a:1;https=${login}@${host}\r\n`,
  ]) {
    vi.resetModules()
    const { systemPrograms } = await import('../../host/system-programs.ts')
    const { sendWithSystemProxy } = await import('./system-proxy.ts')
    const ask = async () => text(await sendWithSystemProxy('https://models.company/v1', {}))
    systemPrograms.proxySettings = [process.execPath, '-p', JSON.stringify(settings)]
    expect(await ask()).toBe('GET ')
    // The settings are read again only if the proxy cannot be reached any more.
    systemPrograms.proxySettings = undefined
    expect(await ask()).toBe('GET ')
  }
})

test('only the hosts that need it are reached through the proxy of the system, also after it has moved', async () => {
  vi.stubEnv('SSL_CERT_FILE', company.certificate)
  const { systemPrograms } = await import('../../host/system-programs.ts')
  const { sendWithSystemProxy } = await import('./system-proxy.ts')
  const ask = async (url: string) => text(await sendWithSystemProxy(url, {}))
  const { port, username, password } = new URL(company.proxy)
  const changeSettings = (port: number | string) => {
    const settings = `ProxyEnable    REG_DWORD    0x1\r\nProxyServer    REG_SZ    ${username}:${password}@127.0.0.1:${port}`
    systemPrograms.proxySettings = [process.execPath, '-p', JSON.stringify(settings)]
  }
  const earlier = createServer((socket) => socket.pipe(connect(Number(port), '127.0.0.1')).pipe(socket))
  changeSettings(await portOf(earlier))
  expect(await ask('https://models.company/v1')).toBe('GET ')
  const local = await portOf(serve((_, response) => response.end('itself')))
  expect(await ask(`http://127.0.0.1:${local}/`)).toBe('itself')
  earlier.close()
  changeSettings(port)
  expect(await ask('https://models.company/v1')).toBe('GET ')
})

test('a proxy that refuses is named, and its answer is not taken for that of the service', async () => {
  vi.stubEnv('https_proxy', company.proxyForStrangers)
  const { NotConnectedError } = await import('./send.ts')
  const refused = send('https://models.company/v1', { method: 'POST', body: '1' })
  await expect(refused).rejects.toThrow('The proxy refuses the connection: 407 Proxy Authentication Required')
  await expect(refused).rejects.toBeInstanceOf(NotConnectedError)
})

test('a proxy that is silent is given up in time', async () => {
  const silent = createServer()
  servers.push(silent)
  const proxy = `http://127.0.0.1:${await portOf(silent)}`
  const { NotConnectedError } = await import('./send.ts')
  const asked = send('https://models.company/v1', { proxy, connectMs: 100 })
  await expect(asked).rejects.toBeInstanceOf(NotConnectedError)
})

test('this machine and the hosts that the user has named are reached without the proxy', async () => {
  vi.stubEnv('http_proxy', company.proxyForStrangers)
  const port = await portOf(serve((_, response) => response.end('itself')))
  expect(await text(await send(`http://127.0.0.1:${port}/`))).toBe('itself')
  expect(await text(await send('http://models.company/v1'))).toBe('by the proxy')
  vi.stubEnv('NO_PROXY', '.company')
  await expect(send('http://models.company/v1')).rejects.toThrow('ENOTFOUND')
  expect(company.reached).toEqual(['http://models.company/v1'])
})

test('a call goes out again when the connection that was kept for it is closed at that moment', async () => {
  let calls = 0
  const server = serve((_, response) => response.end(String(++calls)))
  const port = await portOf(server)
  const url = `http://127.0.0.1:${port}/`
  expect(await text(await send(url))).toBe('1')
  const closing = send(url, { method: 'POST', body: '' })
  server.closeIdleConnections()
  expect(await text(await closing)).toBe('2')
})

test('a call that was cut off in its answer does not go out again', async () => {
  const bodies: string[] = []
  const port = await portOf(
    serve(async (request, response) => {
      bodies.push(await text(request))
      if (bodies.length === 1) return response.end('whole')
      response.write('half')
      setTimeout(() => request.socket.resetAndDestroy(), 50)
    }),
  )
  const ask = async (body: string) => text(await send(`http://127.0.0.1:${port}/`, { method: 'POST', body }))
  expect(await ask('first')).toBe('whole')
  await expect(ask('second')).rejects.toThrow()
  // If the second request had been retried, the retry would have arrived before this request.
  await expect(ask('third')).rejects.toThrow()
  expect(bodies).toEqual(['first', 'second', 'third'])
})
