/** Simulates a company's network for tests. Its server can only be reached through the company's proxy, and has a
 * certificate that the company's own authority has signed. */
import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import http from 'node:http'
import { type AddressInfo, connect, type Server, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import tls from 'node:tls'

const word = 'ann:word'

export async function portOf(server: Server): Promise<number> {
  await once(server.listen(0, '127.0.0.1'), 'listening')
  return (server.address() as AddressInfo).port
}

/** Starts the simulated network. `service` is the port of an HTTP server on this machine, which can be reached as
 * https://models.company inside the network. */
export async function startCompany(service: number) {
  const folder = mkdtempSync(join(tmpdir(), 'company-'))
  const openssl = (...args: string[]) => execFileSync('openssl', args, { cwd: folder, stdio: 'pipe' })
  const key = ['-newkey', 'rsa:2048', '-nodes', '-days', '2']
  openssl('req', '-x509', ...key, '-subj', '/CN=Company', '-keyout', 'ca.key', '-out', 'ca.pem')
  const names = [
    '-subj',
    '/CN=models.company',
    '-addext',
    'subjectAltName=DNS:models.company',
    '-addext',
    'basicConstraints=critical,CA:FALSE',
  ]
  openssl(
    'req',
    '-x509',
    ...key,
    ...names,
    ...['-CA', 'ca.pem', '-CAkey', 'ca.key', '-keyout', 's.key', '-out', 's.pem'],
  )
  const file = (name: string) => readFileSync(join(folder, name))

  const joinUp = (one: Socket, other: Socket) => {
    for (const end of [one, other]) end.on('error', () => {})
    one.pipe(other).pipe(one)
  }
  const secure = tls.createServer({ key: file('s.key'), cert: file('s.pem') }, (socket) =>
    joinUp(socket, connect(service, '127.0.0.1')),
  )
  const securePort = await portOf(secure)

  /** The addresses that the proxy was asked for. */
  const reached: string[] = []
  const proxy = http.createServer((request, response) => {
    reached.push(request.url ?? '')
    response.end('by the proxy')
  })
  proxy.on('connect', ({ url = '', headers }, socket: Socket) => {
    reached.push(url)
    if (headers['proxy-authorization'] !== `Basic ${btoa(word)}`)
      return socket.end('HTTP/1.1 407 Proxy Authentication Required\r\n\r\n')
    const way = connect(securePort, '127.0.0.1', () => socket.write('HTTP/1.1 200 OK\r\n\r\n'))
    joinUp(way, socket)
  })
  const address = `127.0.0.1:${await portOf(proxy)}`
  return {
    certificate: join(folder, 'ca.pem'),
    proxy: `http://${word}@${address}`,
    proxyForStrangers: `http://${address}`,
    reached,
    close() {
      for (const server of [secure, proxy]) server.close()
      rmSync(folder, { recursive: true, force: true })
    },
  }
}
