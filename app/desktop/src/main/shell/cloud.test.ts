import { once } from 'node:events'
import { type AddressInfo, createServer } from 'node:net'
import { expect, test, vi } from 'vitest'
import { sendToCloud } from './cloud.ts'
import { useThrowAwayHome } from './testing/home.ts'

useThrowAwayHome()

const http = (status: string, body = '') =>
  `HTTP/1.1 ${status}\r\nContent-Length: ${body.length}\r\nLocation: /elsewhere\r\n\r\n${body}`

test.each([
  ['an answer', http('201 Created', '{"ok":1}'), { outcome: 'answered', status: 201, body: '{"ok":1}' }],
  ['a refusal', http('409 Conflict', 'no'), { outcome: 'answered', status: 409, statusText: 'Conflict' }],
  ['a redirect', http('307 Temporary Redirect'), { outcome: 'not-sent' }],
  ['a connection that closes', '', { outcome: 'lost' }],
  ['half an answer', http('200 OK', '{"ok":1}').slice(0, -3), { outcome: 'lost' }],
])('%s: the call is sent once', async (_, reply, expected) => {
  const calls: string[] = []
  const server = createServer((socket) => {
    const index = calls.push('') - 1
    socket
      .on('error', () => {})
      .on('data', (data) => {
        calls[index] += String(data)
        if (calls[index]?.endsWith('}')) socket.end(reply)
      })
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`
  vi.stubEnv('QUILLMERE_API_BASE_URL', address)
  const call = {
    method: 'POST',
    path: '/projects',
    headers: { authorization: 'Bearer t' },
    body: '{"name":"é"}',
  }
  expect(await sendToCloud(call)).toMatchObject(expected)
  await new Promise((done) => server.close(done))
  expect(calls).toHaveLength(1)
  expect(calls[0]).toMatch(/^POST \/v1\/projects HTTP[\s\S]*authorization: Bearer t[\s\S]*\{"name":"é"\}$/)
  // The server has been closed, so no connection is possible.
  expect(await sendToCloud(call)).toEqual({ outcome: 'not-sent' })
})

test.each([
  ['before its answer', ''],
  ['in the middle of its answer', http('200 OK', '{"ok":1}').slice(0, -3)],
])('a line that falls silent %s ends the call', async (_, reply) => {
  const server = createServer((socket) =>
    socket.on('error', () => {}).once('data', () => socket.write(reply)),
  )
  await once(server.listen(0, '127.0.0.1'), 'listening')
  vi.stubEnv('QUILLMERE_API_BASE_URL', `http://127.0.0.1:${(server.address() as AddressInfo).port}`)
  const answer = await sendToCloud({ method: 'GET', path: '/tasks', headers: {} }, 200)
  expect(answer).toMatchObject({ outcome: 'lost' })
  await new Promise((done) => server.close(done))
})
